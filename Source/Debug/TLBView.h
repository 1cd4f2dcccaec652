#pragma once

#include "Debug/Nuvio/NuvioTables.h"
#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

class TLBEntry;
class VMSATLB;

// For views without trace sources
struct NoTraces {
    explicit NoTraces(const std::string &name);

    kq::ComponentTrace traces;
};

// What debuggers see of a TLB: an entry that they select, and all entries as the lines of a disassembly. Clients of the message interface
// get a table.
class TLBView final : private NoTraces, public kq::OskiBase {
public:
    // Registers itself under this name among the component's debug interfaces. hasStage2: the core has virtualization.
    TLBView(kq::Component &component, const std::string &name, const VMSATLB &tlb, bool hasStage2);

    zorvane::OskiDisassembler *OskiGetDisassembler() override { return &lister; }

private:
    enum RegisterId : std::uint32_t { Info, Selection, Tag, VirtualAddress, PhysicalAddress, IntermediateAddress, Permissions, Attributes, RegisterCount };

    // Lists entries by their places, or in the order of virtual addresses.
    class Lister final : public zorvane::OskiDisassembler {
    public:
        explicit Lister(TLBView &view)
            : view(view)
        {
        }
        CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
        void EnumerateModes(Receiver &receiver) override;
        std::uint32_t CurrentModeNumber() override { return ByIndex; }
        // Returns one line, whatever the count.
        Status DisassembleRange(Receiver &receiver, const zorvane::OskiAddress_t &address, zorvane::OskiAddress_t *next, std::uint32_t mode,
                                std::uint32_t count) override;

    private:
        enum Mode : std::uint32_t { ByIndex, ByAddress };

        TLBView &view;
    };

    void addRegisters();
    void addTable(kq::Component &component, const std::string &name);
    nuvio::r0master::NuvioValue::Object describe(const TLBEntry *entry) const;
    Status select(std::uint64_t value);

    const VMSATLB &tlb;
    const bool hasStage2;
    std::uint64_t values[RegisterCount] = {};
    Lister lister{*this};
    std::unique_ptr<nuvio::r0master::NuvioInstance> instance; // null when the host offers no connection
    std::optional<nuvio::r0master::NuvioTables> table;
};
