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

// The registers of coprocessor 15 to which a 32-bit product gives a meaning of its own: see Pravo32Registers.inc. Some
// belong to the level 2 memory system, and all cores use those of the first.
class Pravo32Registers final : public cp::Serializable {
public:
    // The parameters are those of the cluster and of the core; without another core this is the first.
    Pravo32Registers(const Pravo32Traits &traits, const kq::ParameterMap &parameters, const kq::ParameterMap &core, std::uint32_t cores, Pravo32Registers *first);

    // After the architecture's, some of which they replace. The parameters are those of the core.
    void defineRegisters(const RegisterUnits &units, const kq::ParameterMap &core);
    void reset();
    void resetLevel2();
    // Memory hasn't taken a line back.
    void recordLevel2Error();
    // What registers decide for TLBs, caches and waits, also for caches that are new.
    void apply();
    // Says so when a reset comes while other cores rely on this one's data cache.
    void reportLostData();
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // What CBAR shows from now on, or from the next reset on.
    void setPeripheralBase(std::uint64_t address);
    // The shortest line of an instruction cache has 64 bytes, not 32.
    void setLongLines(bool areLong) { hasLongLines = areLong; }

    // Software can keep new lines out of some of its ways, and choose the memory types that count. Null until it is modelled.
    std::function<cache::Cache *()> findLevel2 = [] { return nullptr; };
    // For products that have one, before the first access.
    void setFilter(AddressFilter &newFilter) { filter = &newFilter; }

    // Of products that have them, or null
    OverflowOutputs *getOverflowOutputs() const { return overflowOutputs.get(); }
    PreloadEngine *getPreloadEngine() const { return preloadEngine.get(); }

    // The core begins or ends to take part in coherency.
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
    // What the core's state holds itself
    template <auto member> std::uint32_t readState(std::uint32_t) const;
    template <auto set> void writeState(std::uint32_t value, std::uint32_t);
    std::uint32_t readNonSecureAccess(std::uint32_t bank) const;
    void writeNonSecureAccess(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readFilterStart(std::uint32_t bank) const;
    void writeFilterStart(std::uint32_t value, std::uint32_t bank);
    std::uint32_t readFilterEnd(std::uint32_t bank) const;
    void writeFilterEnd(std::uint32_t value, std::uint32_t bank);

    // --- Of cores with the first performance monitors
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

    // --- Of Bexil: software looks into the TLB, which is one of 64 sets with two entries each.
    void readTlbEntry(std::uint32_t selection, std::uint32_t);
    template <std::size_t half> std::uint32_t readTlbWord(std::uint32_t) const { return tlbWords[half]; }

    // --- Of the R profile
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
    // What the platform says of how the product was built; false for other names and values.
    bool setBuildOption(std::string_view name, std::uint32_t value);
    // On test benches, software can only set a bit of ACTLR where this port exists.
    void setMrp(bool exists);
    std::uint32_t readMutation(std::uint32_t) const { return showsMutation ? mutation : 0; }
    void writeMutation(std::uint32_t value, std::uint32_t) { mutation = value; }
    void showMutations(bool areShown) { showsMutation = areShown; }
    // Two cores that can work as one do so, or not.
    void setSplit(bool isSplitNow) { isSplit = isSplitNow; }
    // Whether masters of the platform reach the coupled memories now
    bool admits(bool isPrivileged) const { return !(slavePortControl & 1) && (isPrivileged || !(slavePortControl & 2)); }
    std::function<void()> onAdmission; // that may have changed

    // Whether Non-secure software may use the register now
    bool isOpen(const Row &row) const;
    std::uint32_t read(const Row &row, std::uint32_t bank);
    void write(const Row &row, std::uint32_t value, std::uint32_t bank);

    // Encodings that stay where most go, with a bit for each opc2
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
    std::uint32_t readLock(const Row &row);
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
    bool neverWaits = false; // whatever registers say
    const bool isOnTestBench;
    bool losesDataAtReset = false;
    std::uint32_t auxiliaryControl = 0x20, slavePortControl = 0; // of the R profile
    std::uint32_t buildOptions[2] = {}; // of Lambro and Lefto
    bool isSplit = false;
    bool showsTlb = false;
    std::uint32_t tlbWords[2] = {};
    std::uint32_t mutation = 0; // a word that tests of the product use, of Lidvo and Lonka
    bool showsMutation = false;
};
