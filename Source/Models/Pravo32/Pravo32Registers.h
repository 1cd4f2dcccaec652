#pragma once

#include "Framework/SerializationInterface.h"
#include "Models/Pravo32/OverflowOutputs.h"
#include "Models/Pravo32/Pravo32Traits.h"
#include "Models/Pravo32/PreloadEngine.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace cache {
class Cache;
}
class AddressFilter;
class CoreStateRuvel;
class PerformanceMonitors;
class SysCoproc;
class VMSA;
template <class Value> class SystemRegister;
struct RegisterUnits;

// The registers of coprocessor 15 to which a 32-bit product gives a meaning of its own: see Pravo32Registers.inc. Some of them belong to
// the level 2 memory system. These exist once, in the object of the first core.
class Pravo32Registers final : public cp::Serializable {
public:
    // parameters are the cluster's, core the core's own. first is the first core's object, or null when this is it.
    Pravo32Registers(const Pravo32Traits &traits, const kq::ParameterMap &parameters, const kq::ParameterMap &core, std::uint32_t cores, Pravo32Registers *first);

    // Called after the architecture's registers are defined, some of which these replace. The parameters are the core's own.
    void defineRegisters(const RegisterUnits &units, const kq::ParameterMap &core);
    void reset();
    void resetLevel2();
    // Memory has refused a line that the level 2 cache wrote back.
    void recordLevel2Error();
    // Makes TLBs, caches and WFI do what the registers say. Also needed when the state of caches begins to be modelled.
    void apply();
    // Prints an error when the core is reset while others rely on the data in its cache.
    void reportLostData();
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // Changes the address in CBAR: at once, or on some products at the next reset.
    void setPeripheralBase(std::uint64_t address);
    // The shortest line of an instruction cache has 64 bytes, not 32.
    void setLongLines(bool areLong) { hasLongLines = areLong; }

    // Finds the level 2 cache; null until its state is modelled. Registers can keep its ways from being filled, and choose the memory types
    // that it heeds.
    std::function<cache::Cache *()> findLevel2 = [] { return nullptr; };
    // For products that have one, before the first access.
    void setFilter(AddressFilter &newFilter) { filter = &newFilter; }

    // Null for products without them
    OverflowOutputs *getOverflowOutputs() const { return overflowOutputs.get(); }
    PreloadEngine *getPreloadEngine() const { return preloadEngine.get(); }

    // Called when the core begins or ends to take part in coherency.
    std::function<void(bool)> onCoherency;

    struct Row;
    struct Context {
        const kq::ParameterMap &parameters, &core;
        std::uint32_t cores;
        Products model;
    };

    std::uint32_t readCacheType(std::uint32_t bank) const;
    std::uint32_t readPeripheralBase(std::uint32_t) const { return peripheralBase; }
    void writePeripheralBase(std::uint32_t value, std::uint32_t) { peripheralBase = value; }
    // For registers whose value is in the core's state
    template <auto member> std::uint32_t readState(std::uint32_t) const;
    template <auto set> void writeState(std::uint32_t value, std::uint32_t);
    std::uint32_t readNonSecureAccess(std::uint32_t bank) const;
    void writeNonSecureAccess(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readFilterStart(std::uint32_t bank) const;
    void writeFilterStart(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readFilterEnd(std::uint32_t bank) const;
    void writeFilterEnd(std::uint32_t value, std::uint32_t bank);

    // --- Cores with the first version of performance monitors
    void countSoftwareIncrement(std::uint32_t counters, std::uint32_t);
    std::uint32_t readCounterSelection(std::uint32_t) const;
    void writeCounterSelection(std::uint32_t value, std::uint32_t);
    template <OverflowOutputs::Output output> std::uint32_t readOverflowSet(std::uint32_t) const { return overflowOutputs->getSet(output); }
    template <OverflowOutputs::Output output, bool isAdding> void changeOverflowSet(std::uint32_t counters, std::uint32_t) { overflowOutputs->changeSet(output, counters, isAdding); }

    std::uint32_t readInstructionFaultAddress(std::uint32_t bank) const;
    void writeInstructionFaultAddress(std::uint32_t address, std::uint32_t bank);
    void invalidateDataCaches(std::uint32_t, std::uint32_t);
    void invalidateAllCaches(std::uint32_t, std::uint32_t);
    void cleanDataCaches(std::uint32_t highestLevel, std::uint32_t);
    std::uint32_t readProcessId(std::uint32_t bank) const;
    void writeProcessId(std::uint32_t value, std::uint32_t bank);

    // --- Bexil: software can read the TLB, which has 64 sets of two entries. It writes a selection, then reads the entry's two words.
    void readTlbEntry(std::uint32_t selection, std::uint32_t);
    template <std::size_t half> std::uint32_t readTlbWord(std::uint32_t) const { return tlbWords[half]; }

    // --- The R profile
    std::uint32_t readMainId(std::uint32_t) const;
    template <auto get> std::uint32_t readProtection(std::uint32_t) const;
    template <auto set> void writeProtection(std::uint32_t value, std::uint32_t);
    template <std::size_t coupledMemory> std::uint32_t readWindow(std::uint32_t) const;
    template <std::size_t coupledMemory> void writeWindow(std::uint32_t value, std::uint32_t);
    std::uint32_t readAuxiliaryControl(std::uint32_t) const { return auxiliaryControl; }
    void writeAuxiliaryControl(std::uint32_t value, std::uint32_t);
    std::uint32_t readSlavePortControl(std::uint32_t) const { return slavePortControl; }
    void writeSlavePortControl(std::uint32_t value, std::uint32_t);
    std::uint32_t readBuildOptions1(std::uint32_t) const { return buildOptions[0]; }
    std::uint32_t readBuildOptions2(std::uint32_t) const;
    // Sets an option of the hardware that registers show; false for unknown names and values.
    bool setBuildOption(std::string_view name, std::uint32_t value);
    // Whether the product has the port "MRP". On test benches, software can set that port's bit of ACTLR only then.
    void setMrp(bool exists);
    std::uint32_t readMutation(std::uint32_t) const { return showsMutation ? mutation : 0; }
    void writeMutation(std::uint32_t value, std::uint32_t) { mutation = value; }
    void showMutations(bool areShown) { showsMutation = areShown; }
    // Whether two cores that can work in lock step work apart
    void setSplit(bool isSplitNow) { isSplit = isSplitNow; }
    // Whether masters of the platform reach the coupled memories now
    bool admits(bool isPrivileged) const { return !(slavePortControl & 1) && (isPrivileged || !(slavePortControl & 2)); }
    std::function<void()> onAdmission; // called when the answer may have changed

    // Whether Non-secure software may use the register now
    bool isOpen(const Row &row) const;
    std::uint32_t read(const Row &row, std::uint32_t bank);
    void write(const Row &row, std::uint32_t value, std::uint32_t bank);

    // Encodings that removeAllBut() leaves, with a bit for each opc2
    struct KeptNumbers {
        unsigned crn, opc1, crm, opc2;
    };
    static const KeptNumbers keptWithoutTranslation[], keptBeforeVersion7[];

private:
    struct Cell {
        const Row *row;
        std::uint32_t writable, reset, values[2]; // of Secure and of Non-secure state
    };
    Cell &cellOf(const Row &row);
    Cell &auxiliaryControlCell();
    bool isCoherent() { return auxiliaryControlCell().values[0] >> 6 & 1; }
    void tellOfCoherency();
    void apply(const Row &row);
    void applyEventHold(const Row &row, std::uint32_t before, std::uint32_t now); // a bit can keep the core's event output set
    std::uint32_t readLock(const Row &row); // which TLB entries are locked, and which is filled next
    void defineEmptyEncodings(SysCoproc &registers);
    static void removeVirtualization(SysCoproc &registers);
    static void removeAllBut(SysCoproc &registers, std::span<const KeptNumbers> list);

    const Pravo32Traits &traits;
    Pravo32Registers &first;
    CoreStateRuvel *state = nullptr;
    SysCoproc *coprocessor = nullptr;
    VMSA *mmu = nullptr;
    AddressFilter *filter = nullptr;
    PerformanceMonitors *monitor = nullptr;
    std::unique_ptr<OverflowOutputs> overflowOutputs;
    std::unique_ptr<PreloadEngine> preloadEngine; // of the first core
    std::vector<Cell> cells;
    std::vector<std::shared_ptr<SystemRegister<std::uint32_t>>> keepers; // others that keep what is written, and do nothing
    std::uint32_t nonSecureAccess = 0; // what NSACR opens besides coprocessors
    std::uint32_t peripheralBase = 0, peripheralBaseAtReset = 0;
    bool hasLongLines;
    bool neverWaits = false; // WFI is a NOP, whatever registers say
    const bool isOnTestBench;
    bool losesDataAtReset = false; // see reportLostData()
    std::uint32_t auxiliaryControl = 0x20, slavePortControl = 0; // of the R profile
    std::uint32_t buildOptions[2] = {}; // of Lambro and Lefto
    bool isSplit = false;
    bool showsTlb = false;
    std::uint32_t tlbWords[2] = {};
    std::uint32_t mutation = 0; // of Lidvo and Lonka: a register for the product's own tests, which only keeps its value
    bool showsMutation = false;
};
