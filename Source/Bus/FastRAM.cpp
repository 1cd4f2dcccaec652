/*
 * Keeps one block of memory for a whole process and steers bus accesses of chosen masters to it.
 * FastRAM::get builds the object from the configuration file: the lines are read into ranges,
 * aliases and master names, and only then is memory allocated, packed into slabs of 64 MB.
 * FastRAMSwitch::connect joins a master either straight to its platform or through a mapper, whose
 * route asks locate for an offset and otherwise passes the address on. The global reference is
 * weak, so the switches own the memory, and the lock in FastRAMSharing guards its creation,
 * connection and release.
 */
#include "Bus/FastRAM.h"

#include "Framework/EnvironmentVariables.h"
#include "Framework/ProcessSingleton.h"
#include "Platform/SharedLibrary.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdio>
#include <fstream>
#include <mutex>
#include <stdexcept>

namespace qx {

namespace {

// A 17th master name or a ninth distinct alias makes the whole file fail.
constexpr std::size_t mostMasters = 16, mostAliases = 8;

// A boolean in the variable switches between the default file and none; other text is itself the
// file's name. An empty result means that there is no shared memory.
std::string findFile()
{
    const std::string choice = EnvironmentVariables::get_env("KORVEX_FASTRAM").value_or("");
    const std::optional<bool> isOn = kq::parseBoolString(choice);
    return !isOn ? choice : *isOn ? "FastRAM.cfg" : "";
}

}

// Shared by all copies of the library in the process. Models are created and deleted on several threads.
struct FastRAMSharing {
    std::recursive_mutex lock;
    std::weak_ptr<FastRAM> memory;
};
static FastRAMSharing &sharing()
{
    return ProcessSingleton::get<FastRAMSharing>();
}

// The lock spans both the look at the weak reference and the creation, so two threads can't each
// make a memory. When the constructor throws, the reference stays as it was and the next call
// tries again.
std::shared_ptr<FastRAM> FastRAM::get()
{
    const std::lock_guard guard(sharing().lock);
    std::shared_ptr<FastRAM> memory = sharing().memory.lock();
    if (const std::string file = memory ? "" : findFile(); !file.empty()) {
        sharing().memory = memory = std::make_shared<FastRAM>(file);
        platform::keepLoaded(); // other copies of the library may use the memory for longer than this one
    }
    return memory;
}

FastRAM::FastRAM(const std::string &file)
{
    std::ifstream stream(file);
    if (!stream) {
        std::fprintf(stderr, "FastRAM: ERROR - Could not open '%s'\n", file.c_str());
        throw std::runtime_error("FastRAM: '" + file + "' can't be read");
    }
    bool isRight = true;
    std::uint64_t number = 0;
    // Reading goes on after a bad line, so that one run reports the errors of all lines before the
    // constructor throws.
    for (std::string line; std::getline(stream, line);)
        isRight &= readLine(line, ++number);
    if (!isRight) {
        std::fprintf(stderr, "FastRAM: ERROR - exit because of configuration failure in '%s'\n", file.c_str());
        throw std::runtime_error("FastRAM: '" + file + "' has errors");
    }
    // Allocation has to wait for the end of the file, because lines after an A can still change
    // the ranges and aliases that decide how much memory is needed.
    if (isAllocated)
        allocate();
}

// --- The configuration file

bool FastRAM::readLine(const std::string &line, std::uint64_t number)
{
    const char code = line.empty() ? '\n' : line[0];
    unsigned long long values[3] = {};
    // Skips the letter, but stays on the terminator of an empty line. Numbers are hexadecimal with
    // or without 0x, and count tells how many were read: "+ 80000000 40000000" gives 2 and means 1
    // GB from 2 GB upwards.
    const int count = std::sscanf(line.c_str() + !line.empty(), " %llx %llx %llx", &values[0], &values[1], &values[2]);
    switch (code) {
    case '+':
    case '-':
        return count >= 2 ? setRange(values[0], values[1], code == '+') : refuse("range cannot be empty");
    case '=':
        return count == 3 ? addAlias(values[0], values[1], values[2]) : refuse("aliased ranges cannot be empty, equal or overlapping");
    case 'A':
    case 'D':
        // Only notes the choice, so the last A or D in the file wins.
        isAllocated = code == 'A';
        if (isTraced)
            std::printf("FastRAM: %s\n", isAllocated ? "Allocate RAM" : "Use platform DMI");
        return true;
    case 'M': {
        // Takes the first word after the letter: for "M cpu0 x" start is 2 and the name is the
        // four characters up to the next blank. Without a word, start is the size of the line,
        // which substr still accepts, and the name is empty.
        const std::size_t start = std::min(line.find_first_not_of(" \t", 1), line.size());
        const std::string name = line.substr(start, line.find_first_of(" \t", start) - start);
        if (masters.size() == mostMasters) {
            std::fprintf(stderr, "FastRAM: ERROR - too many master ids\n");
            return false;
        }
        masters.push_back(name);
        if (isTraced)
            name == "ALL" ? std::printf("FastRAM: Enable ALL masters\n") : std::printf("FastRAM: Enable masters with an id containing '%s'\n", name.c_str());
        return true;
    }
    case 'T':
    case 'Q':
        // Takes effect at once, so messages about earlier lines of the file are not made up for.
        setTrace(code == 'T');
        return true;
    case 'g':
        isMonitorFixed = true;
        std::fprintf(stderr, "FastRAM: WARNING: Global monitor configuration may not match IP being modelled.\n");
        return true;
    case 'S':
        if (isTraced)
            std::printf("FastRAM: Configured for single-threaded use only\n");
        return true;
    case '#':
        return true;
    default:
        std::fprintf(stderr, "FastRAM: ERROR - Line %llu, Unrecognised code '%c'\n", static_cast<unsigned long long>(number), code);
        return false;
    }
}

constexpr const char *defaultPrefix = "FastRAM:   GlobalMonitor.";

static void print(const FastRAM::MonitorSettings &monitor, const char *prefix)
{
    // The column is 46 wide, the length of the longest name below, so that the equal signs line
    // up.
    const auto line = [prefix](const char *name, const std::string &value) { std::printf("%s%-46s = %s\n", prefix, name, value.c_str()); };
    const auto text = [](bool isSet) { return isSet ? "true" : "false"; };
    line("number_of_monitors", std::to_string(monitor.monitors));
    line("log2_granule_size", std::to_string(monitor.log2Granule));
    line("match_secure_state", text(monitor.matchesSpace));
    line("match_access_width", text(monitor.matchesWidth));
    line("apply_access_width_criteria_to_non_excl_stores", text(monitor.matchesWidthOfStores));
    line("clear_on_stex_success", text(monitor.endsOnSuccess));
    line("clear_on_stex_address_mismatch", text(monitor.endsOnMismatch));
    line("clear_on_store_from_same_master", text(monitor.endsOnOwnStore));
    line("clear_on_atomic_from_same_master", text(monitor.endsOnOwnAtomic));
}

void FastRAM::setTrace(bool isOn)
{
    if (isOn == isTraced)
        return;
    isTraced = isOn;
    if (!isOn) {
        std::printf("FastRAM: Trace disabled\n");
        return;
    }
    // The banner appears only the first time that tracing is switched on; the lines after it
    // appear each time. The address space has 2^14 slabs of 2^26 bytes, which countr_zero turns
    // into 40 bits.
    if (!std::exchange(wasTraced, true))
        std::printf("FastRAM: CONSTRUCTED\n"
                    "FastRAM: Address space size = %d bits\n"
                    "FastRAM: Slab size          = %llu Mb\n"
                    "FastRAM: Page size          = 4 kb\n",
                    std::countr_zero(slabCount * slabSize), slabSize >> 20 | 0ull);
    std::printf("FastRAM: Singleton size     = %zu kb\n", (sizeof *this + slabCount * sizeof slabs[0]) >> 10);
    std::printf("FastRAM: Default GlobalMonitor configuration...\n");
    print(monitor, defaultPrefix);
}

void FastRAM::mergeMonitor(const MonitorSettings &ofModel)
{
    const std::lock_guard guard(sharing().lock);
    constexpr std::uint32_t mostMonitors = 16;
    const MonitorSettings before = monitor;
    // Combines the settings so that they suit both sides: the larger granule wins, a matching
    // criterion stays only if both have it, and a reason to clear applies if either has it. The
    // number of monitors isn't combined but taken from the new model, up to 16. As merging starts
    // from the defaults, matchesWidth stays false and endsOnSuccess stays true whatever the models
    // ask for.
    const MonitorSettings merged{
        .monitors = std::min(ofModel.monitors, mostMonitors),
        .log2Granule = std::max(ofModel.log2Granule, before.log2Granule),
        .matchesSpace = ofModel.matchesSpace && before.matchesSpace,
        .matchesWidth = ofModel.matchesWidth && before.matchesWidth,
        .matchesWidthOfStores = ofModel.matchesWidthOfStores && before.matchesWidthOfStores,
        .endsOnSuccess = ofModel.endsOnSuccess || before.endsOnSuccess,
        .endsOnMismatch = ofModel.endsOnMismatch || before.endsOnMismatch,
        .endsOnOwnStore = ofModel.endsOnOwnStore || before.endsOnOwnStore,
        .endsOnOwnAtomic = ofModel.endsOnOwnAtomic || before.endsOnOwnAtomic,
    };
    if (isMonitorFixed || merged == before)
        return;
    monitor = merged;
    // Settings that still equal the defaults don't count as another model's choice, so the first
    // change brings no warning. A granule of 4 after the default 0 is accepted quietly; a later 6
    // warns.
    if (before != MonitorSettings()) {
        std::printf("FastRAM: WARNING - Conflicting global monitor configurations\n");
        if (isTraced) {
            print(before, "FastRAM: WARNING - Ignored => ");
            print(monitor, "FastRAM: WARNING - Active => ");
        }
    } else if (isTraced) {
        std::printf("FastRAM: Runtime GlobalMonitor configuration...\n");
        print(monitor, defaultPrefix);
    }
}

// Always returns false, so that a check can report its reason and fail in one statement.
bool FastRAM::refuse(const char *reason)
{
    std::fprintf(stderr, "FastRAM: ERROR in Storage - %s\n", reason);
    return false;
}

// "0x01_80000000...01_bfffffff"
static std::string describe(std::uint64_t base, std::uint64_t size)
{
    char text[64];
    // The last address is inclusive, so size must not be zero; both callers have checked that
    // before.
    const unsigned long long first = base, last = base + size - 1, low = 0xFFFFFFFF;
    std::snprintf(text, sizeof text, "0x%02llx_%08llx...%02llx_%08llx", first >> 32, first & low, last >> 32, last & low);
    return text;
}

// Later lines override earlier ones. Adding 0x80000000 with size 0x40000000 sets slabs 32 to 47,
// and removing 0x90000000 with size 0x4000000 afterwards takes out slab 36 alone.
bool FastRAM::setRange(std::uint64_t base, std::uint64_t size, bool isServed)
{
    const std::uint64_t first = base >> log2SlabSize, count = size >> log2SlabSize;
    if (base % slabSize)
        return refuse("range base must be aligned to slab size");
    if (size % slabSize)
        return refuse("range size must be aligned to slab size");
    if (size == 0)
        return refuse("range cannot be empty");
    if (first >= slabCount)
        return refuse("range base outside of address space size");
    // The check before has made sure that first is below slabCount, so the subtraction can't wrap.
    if (count > slabCount - first)
        return refuse("range size outside of address space size");
    const auto begin = served.begin() + static_cast<std::ptrdiff_t>(first), end = begin + static_cast<std::ptrdiff_t>(count);
    // Looks for a slab in the opposite state before the fill destroys the evidence; a line that
    // changes nothing is not traced.
    const bool isNew = std::find(begin, end, !isServed) != end;
    std::fill(begin, end, isServed);
    if (isTraced && isNew)
        std::printf("FastRAM: %s range %s\n", isServed ? "Add" : "Remove", describe(base, size).c_str());
    return true;
}

bool FastRAM::addAlias(std::uint64_t first, std::uint64_t second, std::uint64_t size)
{
    if (first % slabSize || second % slabSize)
        return refuse("aliased range bases must be aligned to slab size");
    if (size % slabSize)
        return refuse("aliased range size must be aligned to slab size");
    const std::uint64_t lower = std::min(first, second), higher = std::max(first, second), addresses = slabCount * slabSize;
    // If the higher range fits, so does the lower one. Comparing size with the remaining space
    // avoids a sum that could overflow.
    if (higher >= addresses || size > addresses - higher)
        return refuse("aliased range overflows address space size");
    if (size == 0 || higher - lower < size)
        return refuse("aliased ranges cannot be empty, equal or overlapping");
    // Both ranges become served without lines of their own. The results can be ignored, because
    // everything that setRange refuses has been ruled out above.
    setRange(first, size, true);
    setRange(second, size, true);
    // Stored with the lower range first, so that the same pair in either order counts as a
    // duplicate, which is accepted even when the table is full.
    const Alias alias{lower >> log2SlabSize, higher >> log2SlabSize, size >> log2SlabSize};
    if (std::ranges::find(aliases, alias) != aliases.end())
        return true;
    if (aliases.size() == mostAliases)
        return refuse("alias range table full");
    aliases.push_back(alias);
    if (isTraced)
        std::printf("FastRAM: Alias range %s <=> %s\n", describe(first, size).c_str(), describe(second, size).c_str());
    return true;
}

// --- The memory

std::uint64_t FastRAM::lowestSlab(std::uint64_t slab) const
{
    // One unsigned comparison tests both ends, as a slab below range.second wraps to a huge
    // number. With first 32, second 544 and 16 slabs, slab 550 gives 6 and becomes 38, while slab
    // 500 wraps and stays as it is.
    const auto alias = std::ranges::find_if(aliases, [slab](const Alias &range) { return slab - range.second < range.slabs; });
    return alias == aliases.end() ? slab : slab - alias->second + alias->first;
}

// With that alias, 0x898001234 becomes 0x98001234. Addresses that aren't served or lie beyond the
// address space come back unchanged.
std::uint64_t FastRAM::resolveAlias(std::uint64_t address) const
{
    const std::uint64_t slab = address >> log2SlabSize;
    return slab < slabCount && served[slab] ? lowestSlab(slab) * slabSize + address % slabSize : address;
}

// Numbers the served slabs without gaps: if 32, 33 and 40 are served, they get 0, 1 and 2, and 192
// MB are allocated. The count can't exceed 16384, so it never collides with none.
void FastRAM::allocate()
{
    std::uint16_t count = 0;
    for (std::uint64_t slab = 0; slab < slabCount; ++slab) {
        if (!served[slab])
            continue;
        // Slabs are visited in ascending order, so the lower slab of an alias already has its
        // place when the higher one copies it.
        const std::uint64_t lowest = lowestSlab(slab);
        slabs[slab] = lowest == slab ? count++ : slabs[lowest];
    }
    memory = std::make_unique<CommonRAM>("FastRAM", nullptr, count * slabSize);
    memory->memoryControl.setFillPattern(0, 0);
}

// A name matches anywhere in the master's, so "cpu" serves "cluster0.cpu1". Without M lines no
// master is served.
bool FastRAM::serves(std::string_view master) const
{
    const bool isServed = std::ranges::any_of(masters, [master](const std::string &part) { return part == "ALL" || master.find(part) != master.npos; });
    if (!isServed && isTraced)
        std::printf("FastRAM: Disable master '%.*s'\n", static_cast<int>(master.size()), master.data());
    return isServed;
}

FastRAM::~FastRAM()
{
    if (isTraced)
        std::printf("FastRAM: DESTRUCT\n");
}

void FastRAM::traceFirstUse(std::uint64_t slab)
{
    // Several threads may come here for the same slab; the atomic exchange lets just one of them
    // print. This needs a separate byte for each slab, which std::vector<bool> wouldn't give.
    if (std::atomic_ref(used[slab]).exchange(1))
        return;
    const unsigned long long base = slab * slabSize;
    std::printf("FastRAM: Get DMI for %010llx[0x%llx]\n"
                "FastRAM: Allocated memory => %p\n"
                "FastRAM: Slab ready 0x%010llx...%010llx\n",
                base, slabSize | 0ull, static_cast<void *>(memory->memoryControl.getWriteStorage(slabs[slab] * slabSize, nullptr)), base, base + slabSize - 1);
}

// Without an allocation all slabs are none, so this fails for every address. If slab 33 has place
// 1, address 0x84001234 is found at 0x4001234. On failure, place is left alone.
bool FastRAM::locate(std::uint64_t address, std::uint64_t &place)
{
    const std::uint64_t slab = address >> log2SlabSize;
    if (slab >= slabCount || slabs[slab] == none)
        return false;
    if (isTraced)
        traceFirstUse(slab);
    place = slabs[slab] * slabSize + address % slabSize;
    return true;
}

FastRAMSwitch::FastRAMSwitch(std::shared_ptr<FastRAM> shared, const std::string &name)
    : memory(std::move(shared))
    , mapper(std::make_unique<QXBusMapper>(name + ".fastram", nullptr, TargetCount, kq::ParameterMap()))
{
    const std::lock_guard guard(sharing().lock);
    control.remap.addBehaviour<&FastRAMSwitch::route>(this);
    kq::connectPorts(mapper->findPort("control"), control);
    // When the memory isn't allocated here the Shared port stays unconnected, which is fine
    // because route can't choose it then.
    if (kq::Port *const port = memory->getPort())
        kq::connectPorts(mapper->findPort("qxbus_m", Shared), *port);
}

FastRAMSwitch::FastRAMSwitch(std::shared_ptr<FastRAM> shared)
    : memory(std::move(shared))
{
}

FastRAMSwitch::~FastRAMSwitch()
{
    // The lock is held while the last owner destroys the memory, so get can't build a new one
    // meanwhile. The mapper has to go first, as it is connected to the port of the memory.
    const std::lock_guard guard(sharing().lock);
    mapper.reset();
    memory.reset();
}

// The result must be kept as long as the model: it holds the mapper between the two ports, or at
// least a share in the memory. It is null only when there is no shared memory at all.
std::unique_ptr<FastRAMSwitch> FastRAMSwitch::connect(const std::string &name, kq::Port &master, kq::Port &platform)
{
    std::shared_ptr<FastRAM> memory = FastRAM::get();
    if (!memory || !memory->serves(name)) {
        kq::connectPorts(master, platform);
        // std::make_unique can't be used here, since this constructor is private.
        return memory ? std::unique_ptr<FastRAMSwitch>(new FastRAMSwitch(std::move(memory))) : nullptr;
    }
    auto choice = std::make_unique<FastRAMSwitch>(std::move(memory), name);
    kq::connectPorts(master, choice->masterSide());
    kq::connectPorts(choice->platformSide(), platform);
    return choice;
}

// For Shared, targetPage is an offset in the shared memory; for Platform it is an address, moved
// to the lower range if it was in the higher one of an alias. The values returned are also the
// indices of the mapper's ports.
std::uint32_t FastRAMSwitch::route(RemapRequest &request)
{
    request.allowDirectAccess = true;
    if (memory->locate(request.address, request.targetPage))
        return Shared;
    request.targetPage = memory->resolveAlias(request.address);
    return Platform;
}

}
