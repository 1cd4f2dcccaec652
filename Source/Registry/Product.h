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

// The unit that connects the cores of a cluster. With such a unit, each core has its own level 2 cache.
enum class SharedUnit : std::uint8_t { None, Plain, Mesko, Lirra };

// Designs whose registers debuggers list first, in an order of their own
namespace known {
enum : std::uint8_t { Folby = 1, Gadrel = 2, Gumbra = 4, Halvo = 8, Furno = 16, Jentik = 32, Jarlo = 64, Every = 127 };
}

// A processor product, described by its differences from another one ("like"), and in the end from the architecture's own model. Members
// that are zero, false or null have the value of "like": get() returns the value that holds.
struct Product {
    const char *name = nullptr; // null for a set of common properties that isn't a product itself
    const Product *like = nullptr;
    Products bit = 0; // for 32-bit products: identifies them in the tables of Models/Pravo32

    // --- Clusters that hosts can ask for
    std::uint32_t sizes = 0; // bit n: there is a fixed size of n + 1 cores
    // For the model whose number of cores is a parameter: the cores that hosts see in its description, and the parameter's range
    std::uint32_t defaultCores = 0, maxCores = 0, fewestCores = 0;
    std::uint32_t threadsPerCore = 0; // 0: cores have one thread
    std::uint32_t testBenchCores = 0; // number of cores for test benches whose environment variable has no valid number; 0: the maximum
    bool warnsOfTestBench = false;    // the message about that goes to standard error
    SharedUnit unit = SharedUnit::None;
    bool hasLockStep = false;            // pairs of cores can work in lock step
    bool joinsPairs = false;             // the two cores of a cluster work in lock step if the parameter "LOCK_STEP" is 1
    bool isSingleCore = false;           // the model is a core, not a cluster
    bool isRProfile = false;             // R profile of version 8
    bool cannotBeImitated = false;       // the architecture's model can't imitate this product (see ImplementationProfile)
    bool isUnlistedForImitation = false; // it can, but its list of products leaves this one out
    std::uint8_t subUnits = 0;           // SubUnits that debuggers see
    ProductGeneration generation = {};
    const char *coreName = nullptr, *words = nullptr; // texts for hosts, if they don't follow from the product's name; never those of "like"
    std::uint8_t knownAs = 0;                         // one of the designs in "known"; never that of "like"

    // --- What hosts can set and connect. If several rows have the same name, the last one counts.
    std::span<const char *const> lacks = {};                 // cluster parameters that these rows would offer, but that the product lacks
    std::span<const ParameterOverride> ofFirstRevision = {}; // values for "revision_number" 0
    std::initializer_list<std::span<const ParameterOverride>> parameters = {};
    std::span<const CpuProfile::PortAlias> ports = {};

    // --- Registers that the architecture doesn't define. If several rows have the same encoding, the first one counts.
    std::initializer_list<std::span<const ProductRegister>> registers = {};
    std::uint64_t gates = 0;             // writable bits of ACTLR_EL2 and ACTLR_EL3: each lets lower exception levels write some registers
    std::uint64_t gatesOfReads = 0;      // gates that also control reads
    bool isEL2Sovereign = false;         // for writes by a Non-secure EL1, only ACTLR_EL2 counts, except for registers of the shared unit
    bool renamesActivityMonitor = false; // the architecture's activity monitors have other register names
    bool cleansAllCaches = false;        // one instruction cleans and invalidates all data caches
    const InstructionPatches::ActionBits *patchActions = nullptr; // null: writing patches for instructions has no effect

    // --- Behaviour
    bool startsCoherent = false;            // cores take part in coherency after a reset, whatever CPUECTLR says
    bool savesStatusAtReset = false;        // after a reset, the SPSR of the core's mode has the value of its CPSR
    bool sharesInnerDomain = false;         // CLIDR: the inner caches are those up to the level of coherence
    bool knowsAllErrorNumbers = false;      // software can select error records that don't exist
    bool takesOwnMemoriesForNormal = false; // tightly coupled memories and flash count as Normal memory, whatever the protection unit says
    bool roundsPortSizes = false;           // R profile: registers show rounded sizes of large ports
    bool wrapsRegionSelection = false;      // R profile: selecting a missing region of the protection unit selects another one
    bool alignsAtomicsInLlram = false;
    bool takesScalableVectors = false; // plug-ins can add scalable vectors
    // Effects of UNPREDICTABLE instructions, where they differ from the architecture's own model. The first row that matches counts.
    std::initializer_list<std::span<const DecodeChoice>> decoding = {};

    // These functions are called after those of "like".
    void (*impose)(kq::ParameterMap &core) = nullptr; // sets parameters of a core that the product doesn't let users choose
    void (*configure)(CoreFeatures &, unsigned caches) = nullptr; // caches: bit 0: there is a level 2 cache, bit 1: a level 3 cache
    void (*choose)(ArchitectureChoices &) = nullptr;

    // The value of a member, from "like" if this product has none: product.get(&Product::maxCores)
    template <class Value>
    const Value &get(Value Product::*field) const
    {
        const Value &own = this->*field;
        return !like || isSaid(own) ? own : like->get(field);
    }
    // The tables of this product and of all that it is like, beginning with its own
    template <class Table>
    std::vector<Table> getAll(std::initializer_list<Table> Product::*field) const
    {
        std::vector<Table> tables = this->*field;
        if (like)
            for (const Table &table : like->getAll(field))
                tables.push_back(table);
        return tables;
    }
    // Calls a function of all that this product is like, then its own: product.run(&Product::choose, choices)
    template <class... Arguments>
    void run(void (*Product::*step)(Arguments...), std::type_identity_t<Arguments>... arguments) const
    {
        if (like)
            like->run(step, arguments...);
        if (this->*step)
            (this->*step)(arguments...);
    }

    // Null if there is no product of this name.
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

// All products that can be created, in the order in which users see them.
std::span<const Product *const> getProducts();
const CpuProfile &profileOf(const Product &product);
// Replaces choices that parameters have made by those of the product, where the architecture leaves the behaviour open.
void chooseForProduct(const Product &product, ArchitectureChoices &choices);
