#pragma once

#include "Features/Products.h"
#include "Registry/CpuProfile.h"
#include "Registry/ImplementationProfile.h"
#include "Registry/SubUnitEntries.h"
#include "Translator/InstructionPatches.h"

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

class CoreFeatures;
struct DecodeChoice;
struct ProductRegister;
struct ArchitectureChoices;

// The unit that joins the cores of a cluster, each with a level 2 cache of its own
enum class SharedUnit : std::uint8_t { None, Plain, Mesko, Lirra };

// The designs whose registers debuggers list first, in an order of their own
namespace known {
enum : std::uint8_t { Folby = 1, Gadrel = 2, Gumbra = 4, Halvo = 8, Furno = 16, Jentik = 32, Jarlo = 64, Every = 127 };
}

// A processor that exists as a product: how it differs from the architecture's own model. It begins with another one, and has all
// of that one that it doesn't say itself: where a field is zero, false or null, get() finds what holds.
struct Product {
    const char *name = nullptr; // none for what several products have in common
    const Product *like = nullptr;
    Products bit = 0; // of a 32-bit one, as which the tables of Models/Pravo32 know it

    // --- Clusters that hosts can ask for
    std::uint32_t sizes = 0; // bit n: there is a fixed size of n + 1 cores
    std::uint32_t defaultCores = 0, maxCores = 0, fewestCores = 0;
    std::uint32_t threadsPerCore = 0; // when there are several
    std::uint32_t testBenchCores = 0; // that a test bench gets which asks for no clear number; none: as many as there can be
    bool warnsOfTestBench = false;    // when there is one
    SharedUnit unit = SharedUnit::None;
    bool hasLockStep = false;  // two cores can work as one
    bool joinsPairs = false;   // a cluster of two can, too, by another parameter
    bool isSingleCore = false; // rather than a cluster
    bool isRProfile = false;   // of version 8
    bool isNoProfile = false;  // the architecture's model can't take its choices
    bool isUnlisted = false;   // users aren't told of it
    std::uint8_t subUnits = 0; // that debuggers see
    ProductGeneration generation = {};
    const char *coreName = nullptr, *words = nullptr; // of this product alone, where they don't follow from its name
    std::uint8_t knownAs = 0;                         // the same: one of the designs above

    // --- What hosts can set and connect. Of rows with the same name the last counts.
    std::span<const char *const> lacks = {};                 // parameters of the cluster that these rows would offer
    std::span<const ParameterOverride> ofFirstRevision = {}; // that "revision_number" 0 brings
    std::initializer_list<std::span<const ParameterOverride>> parameters = {};
    std::span<const CpuProfile::PortAlias> ports = {};

    // --- Registers that the architecture doesn't know. Of rows with the same encoding the first counts.
    std::initializer_list<std::span<const ProductRegister>> registers = {};
    std::uint64_t gates = 0;             // bits of ACTLR_EL2 and ACTLR_EL3, each of which lets lower levels write some of them
    std::uint64_t gatesOfReads = 0;      // those that guard reads, too
    bool isEL2Sovereign = false;         // what a Non-secure EL1 may write is for ACTLR_EL2 alone to say, but for registers of the shared unit
    bool renamesActivityMonitor = false; // that of the architecture has other names
    bool cleansAllCaches = false;        // by one instruction
    const InstructionPatches::ActionBits *patchActions = nullptr; // null: what firmware says of patches leads to nothing

    // --- Behaviour
    bool startsCoherent = false;            // a core that comes out of reset takes part in coherency, whatever CPUECTLR says
    bool savesStatusAtReset = false;        // SPSR of the mode in which a core comes out of reset shows its CPSR
    bool sharesInnerDomain = false;         // with all caches up to where data agree
    bool knowsAllErrorNumbers = false;      // also of records that aren't there
    bool takesOwnMemoriesForNormal = false; // whatever the protection unit says of them
    bool roundsPortSizes = false;           // of the R profile, as the following
    bool wrapsRegionSelection = false;      // where software selects one that the protection unit lacks
    bool alignsAtomicsInLlram = false;
    bool takesScalableVectors = false; // from plug-ins
    // What UNPREDICTABLE instructions come to, where that isn't the architecture's own choice: the first row that fits counts.
    std::initializer_list<std::span<const DecodeChoice>> decoding = {};

    // Each of these comes behind that of the product that this one is like.
    void (*impose)(kq::ParameterMap &core) = nullptr; // parameters that its cores don't follow
    void (*configure)(CoreFeatures &, unsigned caches) = nullptr; // bit 0: there is one of level 2, bit 1: of level 3
    void (*choose)(ArchitectureChoices &) = nullptr;

    // product.get(&Product::maxCores)
    template <class Value>
    const Value &get(Value Product::*field) const
    {
        const Value &own = this->*field;
        return !like || isSaid(own) ? own : like->get(field);
    }
    // All tables, the product's own first
    template <class Table>
    std::vector<Table> getAll(std::initializer_list<Table> Product::*field) const
    {
        std::vector<Table> tables = this->*field;
        if (like)
            for (const Table &table : like->getAll(field))
                tables.push_back(table);
        return tables;
    }
    // product.run(&Product::choose, choices)
    template <class... Arguments>
    void run(void (*Product::*step)(Arguments...), std::type_identity_t<Arguments>... arguments) const
    {
        if (like)
            like->run(step, arguments...);
        if (this->*step)
            (this->*step)(arguments...);
    }

    // Null for a name that isn't a product's.
    static const Product *find(std::string_view name);

private:
    template <class Value>
    static bool isSaid(const Value &value)
    {
        if constexpr (requires { value.size(); })
            return value.size() != 0;
        else
            return value != Value{};
    }
};

// All that are built, in the order in which users are told of them.
std::span<const Product *const> getProducts();
const CpuProfile &profileOf(const Product &product);
// What the product chooses where the architecture leaves the behaviour open, in place of what parameters say.
void chooseForProduct(const Product &product, ArchitectureChoices &choices);
