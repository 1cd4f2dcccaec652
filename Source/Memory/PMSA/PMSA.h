#pragma once

#include "Memory/CoreMemory.h"
#include "Memory/PMSA/CachesM.h"
#include "Memory/PMSA/PMSAMemoryMapping.h"
#include "Memory/PMSA/ProtectionTraceM.h"
#include "Memory/PMSA/ProtectionUnitM.h"
#include "Memory/PMSA/SecurityAttributionUnit.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Memory/PMSA/VectorReader.h"

#include <array>
#include <functional>
#include <map>
#include <memory>

// The memory system of an M-profile core: addresses are physical. A protection unit for each security state says what they
// are and who may access them, and the attribution unit which state they belong to.
class PMSA final : public CoreMemory {
public:
    PMSA(const std::string &instanceName, const CoreFeatures &features, const CoreCacheConfiguration &caches);
    ~PMSA() override;

    PMSAArea areaAt(std::uint32_t address, bool isData);
    void forget(PMSAMemoryMapping &mapping);
    // In front of the buses, for cores that have them
    TightlyCoupledMemories &addCoupledMemories(kq::Component &owner, const std::string &core);
    // Behind those
    void addCaches(kq::Component &owner);
    CachesM *getCaches() const { return ownCaches.get(); }
    bool isSecureData(std::uint32_t address);
    // How the bus sees accesses to what belongs to a state. In version 8, all are Non-secure where there is but one.
    bool isNonSecureOnBus(msecurity::State owner) const;
    // Of reads and of writes, for each security state
    using BusErrorRules = std::array<std::array<BusErrors, 2>, 2>;
    BusErrorRules busErrors{};
    bool answersWritesAtOnce = false;        // for now: the bus can refuse one after the core has gone on
    bool refusesUnalignedDeviceAccess = true;
    bool checksExclusivesFirst = false;      // A store-exclusive without a reservation fails where it would fault.
    bool fetchesVectors = true;              // as it does instructions
    // The bus has refused an access, or nothing is there.
    struct ExternalAbort {
        std::uint32_t address;
        bool isData, isWrite;
    };
    std::function<bool(const ExternalAbort &)> onExternalAbort;
    // When a cache wrote it back
    void lineWasRefused(const cache::SpaceAddress &line);
    // What admits() answers may have changed.
    std::function<void()> onProtectionChange;
    // Whether others may access data on behalf of a state, which becomes the one that they belong to.
    bool admits(std::uint32_t address, msecurity::State &state, bool isPrivileged, bool isRead);

    // --- For the core. A changed register may belong to an access that is under way, so changes wait for applyChanges().

    ProtectionUnitM &getProtectionUnit(msecurity::State state) { return units[state]; }
    SecurityAttributionUnit &getAttributionUnit() { return attribution; }
    // HardFault, NMI or code that masks faults runs in that state.
    void setNegativePriority(msecurity::State state, bool negative) { units[state].setNegativePriority(negative); }
    // Every unaligned access of that state faults.
    void setAlignmentCheck(msecurity::State state, bool on) { alignmentCheck[state] = on; }
    // Whether accesses of that state use the caches
    void setCaching(msecurity::State state, bool ofData, bool ofInstructions);
    // Software of that state has just chosen so: it is warned of what it has switched on too early.
    void cachingChosen(msecurity::State state);
    void applyChanges();
    // For software of that state
    void maintainCaches(const CacheOperation &operation, std::uint32_t operand, msecurity::State state);
    // A word of the vector table of a state, which only security attribution and the bus protect.
    enum class VectorRead { Done, Secret, Refused };
    VectorRead readVector(std::uint32_t address, msecurity::State state, std::uint32_t &value);
    // Instructions at the address belong to the Secure state.
    bool isSecureCode(std::uint32_t address);
    // The core may fetch an instruction there now, as far as it depends on protection.
    bool mayExecute(std::uint32_t address);
    // What a state may do with data at the address, and which regions say so, in the layout of TT's answer.
    std::uint32_t testTarget(std::uint32_t address, msecurity::State state, bool isPrivileged);

    // CoreMemory
    PMSA *getPmsa() override { return this; }
    void reset(bool cold) override;
    void serialize(cp::SerializationInterface &serializer) override;
    void registerTraceSources(kq::ComponentTrace &registry) override;
    void dropAllMappings() override;

    qx::MemoryMapping *translateFetch(std::uint64_t address) override;
    qx::MemoryMapping *translateData(std::uint64_t address, const DataRequest &data) override;
    qx::MemoryMapping *translateForDebug(std::uint64_t address, std::uint32_t exceptionLevel, bool intermediate) override;

private:
    RegimeControls regimeControls() override;
    ViewConditions viewConditions() override;
    void dropMappings(std::uint32_t view) override;
    void dropChangedPages(const ProtectionUnitM::Range &range);
    // All that views depend on beside the regions, but for the core's own state
    std::uint64_t unitControls() const;

    msecurity::State currentState() const { return isNonSecure() ? msecurity::NonSecure : msecurity::Secure; }
    // Caches that a state doesn't use
    void withholdCaches(MemoryAttributes &attributes, msecurity::State state, bool isData) const;
    // Log2 of the largest aligned block around the address that is the same to such accesses, up to a page
    unsigned findUniformBlock(std::uint32_t address, const PMSAMapping &request);
    // Up to where all units say the same as at the address
    std::uint64_t edgeBehind(std::uint64_t address);
    qx::MemoryMapping *getMapping(std::uint64_t address, const PMSAMapping &request);

    ProtectionUnitM units[2];
    SecurityAttributionUnit attribution;
    ProtectionTraceM protectionTrace;
    bool alignmentCheck[2] = {};
    bool usesCaches[2][2] = {}; // of each state, for instructions and for data
    std::uint64_t appliedControls = ~std::uint64_t{0};
    VectorReader vectorReader;
    std::unique_ptr<CachesM> ownCaches; // null where there are none

    std::map<PMSAMapping, std::unique_ptr<PMSAMemoryMapping>> mappings;
};
