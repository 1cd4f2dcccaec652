/*
 * Sorts register accesses into trace events. A refused access fires the source for its reason, and
 * the others fire the source for reads or the one for writes if a tool listens. The constructor
 * only builds the sources with their names, formats and fields; publish has to be called to make
 * them known to a registry.
 */
#include "Power/FrameTraces.h"

#include "Framework/ComponentTrace.h"

FrameTraces::FrameTraces(const std::string &unit)
    : reads((unit + "_RegRead").c_str(), ("DISPLAY " + unit + " Register Offset: %{REG_OFFSET} Value: %{VALUE} RegName: %{REG_NAME}.").c_str(),
            {{"REG_OFFSET", "The address of the register read."}, {"VALUE", "Read Value from the register."}, {"REG_NAME", "The name of the register read."}})
    , writes((unit + "_RegWrite").c_str(),
             ("DISPLAY " + unit + " Register Offset: %{REG_OFFSET} Updated: From value %{VALUE} To value %{UPDATED_VALUE} RegName: %{REG_NAME}.").c_str(),
             {{"REG_OFFSET", "The address of the register updated."}, {"VALUE", "Old Value in the register."},
              {"UPDATED_VALUE", "New Value in the register."}, {"REG_NAME", "The name of the register updated."}})
    , writesToReadOnly((unit + "_WriteToReadOnlyRegister").c_str(),
                       ("DISPLAY " + unit + " Register Write to address: %{ADDR} FAILED as the register is read-only.").c_str(),
                       {{"ADDR", "Address of the accessed register."}})
    , readsOfWriteOnly((unit + "_ReadToWriteOnlyRegister").c_str(),
                       ("DISPLAY " + unit + " Register Read to address: %{ADDR} FAILED as the register is write-only.").c_str(),
                       {{"ADDR", "Address of the accessed register."}})
    , missing((unit + "_AccessToUnimplementedRegister").c_str(),
              ("DISPLAY " + unit + " Register %{READ:(WRITE|READ)} to address: %{ADDR} FAILED as the register is unimplemented.").c_str(),
              {{"READ", "Transaction type is read or write."}, {"ADDR", "Address of the accessed register."}})
{
}

void FrameTraces::publish(kq::ComponentTrace &registry)
{
    for (kq::EventSourceBase *const source : std::initializer_list<kq::EventSourceBase *>{&reads, &writes, &writesToReadOnly, &readsOfWriteOnly, &missing})
        registry.addTraceSource(source);
}

void FrameTraces::onAccess(const qx::FrameEvent &event)
{
    const std::uint64_t offset = event.offset;
    switch (event.refusal) {
    case qx::FrameRefusal::NoRegister:
        // The field tells a read, so the flag is inverted: a write fires false, which picks WRITE,
        // the first of the two words in the format.
        return missing.fire(!event.isWrite, offset);
    case qx::FrameRefusal::ReadOnly:
        return writesToReadOnly.fire(offset);
    case qx::FrameRefusal::WriteOnly:
        return readsOfWriteOnly.fire(offset);
    default:
        break;
    }
    // Asking isActive first saves the conversions and the look-up of the name when nobody listens.
    // event.reg is only used here, after the switch has returned for an access without a register.
    // Values are cut to the 32 bits that the fields hold.
    if (!event.isWrite && reads.isActive())
        reads.fire(offset, static_cast<std::uint32_t>(event.value), event.reg->name().c_str());
    else if (event.isWrite && writes.isActive())
        writes.fire(offset, static_cast<std::uint32_t>(event.before), static_cast<std::uint32_t>(event.after), event.reg->name().c_str());
}
