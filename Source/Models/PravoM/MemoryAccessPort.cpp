// The registers by which an external debugger reads and writes the memory of an M-profile core.

#include "Models/PravoM/MemoryAccessPort.h"

#include "Framework/CheckedField.h"

#include <cstring>

namespace {

constexpr std::uint32_t word = 2, registersSize = 0x100;

// Offsets. The four banked registers access the words from the address on, and leave the address as it is.
enum Register : std::uint32_t { ControlStatus = 0x00, Address = 0x04, Data = 0x0C, FirstBanked = 0x10, LastBanked = 0x1C, Base = 0xF8, Identification = 0xFC };

// The control register
constexpr std::uint32_t sizeBits = 7, incrementBits = 3 << 4, isEnabled = 1 << 6, alwaysSet = 1 << 24, isPrivileged = 1 << 25, isCacheable = 1 << 27, masterType = 1 << 29;

}

// Until a debugger writes the control register, accesses are unprivileged words and the address
// doesn't advance.
MemoryAccessPort::MemoryAccessPort(const std::string &instanceName, kq::SimulationContext *context, std::uint32_t identification)
    : sizeWarning("ArchMsg.Warning.dap_csw_bad_size",
                  "A write to OrvikDAP CSW has an invalid size field.\nDISPLAY Write %{DATA} to OrvikDAP CSW has invalid size field\n",
                  {{"DATA", "bits[2:0] are size"}})
    , identification(identification)
    , slave(instanceName, context, registersSize, word)
    , control(masterType | isEnabled | word)
{
    kq::connectPorts(slave.findPort("device"), device);
    // Debug accesses share the handlers of normal ones, so they too reach memory through the data
    // register and can advance the address.
    device.read.addBehaviour<&MemoryAccessPort::read>(this);
    device.debugRead.addBehaviour<&MemoryAccessPort::read>(this);
    device.write.addBehaviour<&MemoryAccessPort::write>(this);
    device.debugWrite.addBehaviour<&MemoryAccessPort::write>(this);
}

void MemoryAccessPort::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("tar", &address);
    // A larger size must not be loaded, because transfer() would then run past its buffer of four
    // bytes.
    cp::checkedField(serializer, "csw", control, [](std::uint32_t value) { return (value & sizeBits) <= word; });
}

template <class Access>
qx::Tx_Result MemoryAccessPort::accessMemory(std::uint32_t at, void *data, std::uint32_t log2Size)
{
    using Attributes = qx::MemoryAttributes;
    // Marked as memory for which caches allocate only in the other direction: debuggers find the lines that are there, and bring in none.
    constexpr std::uint32_t allocates = std::is_same_v<Access, qx::AccessRead> ? Attributes::WriteAllocate : Attributes::ReadAllocate;
    constexpr std::uint32_t cached = Attributes::Bufferable | Attributes::Modifiable | allocates;
    // The cacheability bits are given twice, the second time shifted, so that the outer attributes
    // equal the inner ones.
    const Attributes attributes{.attributes = (control & isPrivileged ? +Attributes::Privileged : 0) | (control & isCacheable ? cached | cached << Attributes::outerShift : 0)};
    const qx::TransactionGenerator::Beats beats{data, static_cast<std::int32_t>(log2Size)};
    if constexpr (std::is_same_v<Access, qx::AccessRead>)
        return generator.read(attributes, at, beats);
    else
        return generator.write(attributes, at, beats);
}

template <class Access>
qx::Tx_Result MemoryAccessPort::transfer(std::uint32_t &value)
{
    constexpr std::uint32_t incremented = 0xFFF; // debuggers write a new address each 4 KiB, those of some products more often
    const std::uint32_t log2Size = control & sizeBits, size = 1u << log2Size, increment = (control & incrementBits) >> 4;
    // A halfword at 0x1002 uses bytes 2 and 3 of the value. Packed transfers always move four
    // bytes, split into accesses of the chosen size: bytes from 0x1000 on take four accesses, at
    // 0x1000 to 0x1003.
    const std::uint32_t bytes = increment == Packed ? 4 : size, start = address & ~(size - 1), lane = increment == Packed ? 0 : start & 3;
    std::uint8_t data[4];
    std::memcpy(data, &value, sizeof data);
    // A failure returns before the address advances and before a read changes the value, but
    // earlier accesses of a packed transfer have already happened.
    for (std::uint32_t done = 0; done < bytes; done += size)
        if (const qx::Tx_Result result = accessMemory<Access>(start + done, &data[lane + done], log2Size); result != qx::Tx_Result::Ok)
            return qx::Tx_Result::SlaveError;
    if constexpr (std::is_same_v<Access, qx::AccessRead>)
        std::memcpy(&value, data, sizeof value);
    // Only the low 12 bits advance, so a word at 0x20000FFC is followed by 0x20000000. The stored
    // address is also rounded down to the size of the access.
    if (increment != Off)
        address = (start & ~incremented) | ((start + bytes) & incremented);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result MemoryAccessPort::read(qx::ReadTransaction transaction)
{
    constexpr std::uint32_t romTable = 0xE00FF003;
    // Any byte of a register selects the whole register, so even a narrow read of the data
    // register makes a full transfer. Offsets that match no register read as zero and succeed.
    const auto offset = static_cast<std::uint32_t>(transaction.address) & ~3u;
    std::uint32_t value = 0;
    qx::Tx_Result result = qx::Tx_Result::Ok;
    // Writes don't store the bit alwaysSet; it is added here.
    if (offset == ControlStatus)
        value = control | alwaysSet;
    else if (offset == Address)
        value = address;
    else if (offset == Data)
        result = transfer<qx::AccessRead>(value);
    else if (offset >= FirstBanked && offset <= LastBanked)
        result = accessMemory<qx::AccessRead>((address & ~3u) + offset - FirstBanked, &value, word);
    else if (offset == Base || offset == Identification)
        value = offset == Base ? romTable : identification;
    if (result != qx::Tx_Result::Ok)
        return qx::Tx_Result::SlaveError;
    // The copy starts at the addressed byte and stops at the end of the word: a read at 0x0D
    // returns at most bytes 1 to 3 of the data register.
    const std::uint32_t firstByte = transaction.address & 3;
    std::memcpy(transaction.record->data, reinterpret_cast<const std::uint8_t *>(&value) + firstByte, std::min<std::uint64_t>(transaction.record->beatSize(), 4 - firstByte));
    return qx::Tx_Result::Ok;
}

qx::Tx_Result MemoryAccessPort::write(qx::WriteTransaction transaction)
{
    const auto offset = static_cast<std::uint32_t>(transaction.address) & ~3u;
    std::uint32_t value = 0;
    // Bytes that a narrow beat doesn't supply are zero.
    std::memcpy(&value, transaction.record->data, std::min<std::uint64_t>(transaction.record->beatSize(), sizeof value));
    if (offset == ControlStatus) {
        if ((value & sizeBits) > word)
            sizeWarning.fire(value);
        // Other bits that software writes are dropped, and sizes above a word become a word.
        // Writing 0x13 stores 0x52, which reads back as 0x01000052.
        control = (value & (masterType | isCacheable | isPrivileged | incrementBits)) | isEnabled | ((value & sizeBits) > word ? word : value & sizeBits);
    } else if (offset == Address) {
        address = value;
    } else if (offset == Data) {
        return transfer<qx::AccessWrite>(value);
    } else if (offset >= FirstBanked && offset <= LastBanked) {
        // Banked accesses are always whole words, whatever size and increment the control register
        // holds. With the address 0x1008, offset 0x14 reaches 0x100C.
        return accessMemory<qx::AccessWrite>((address & ~3u) + offset - FirstBanked, &value, word) == qx::Tx_Result::Ok ? qx::Tx_Result::Ok : qx::Tx_Result::SlaveError;
    }
    return qx::Tx_Result::Ok;
}
