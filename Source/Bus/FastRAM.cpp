#include "Bus/FastRAM.h"

#include "Framework/EnvironmentVariables.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <stdexcept>

namespace qx {

namespace {

constexpr std::size_t mostMasters = 16, mostAliases = 8;

std::string findFile()
{
    const std::string choice = QVEnvironmentVariables::get_env("KORVEX_FASTRAM").value_or("");
    const std::optional<bool> isOn = kq::parseBoolString(choice);
    return !isOn ? choice : *isOn ? "FastRAM.cfg" : "";
}

}

std::shared_ptr<FastRAM> FastRAM::get()
{
    static std::weak_ptr<FastRAM> shared;
    std::shared_ptr<FastRAM> memory = shared.lock();
    if (const std::string file = memory ? "" : findFile(); !file.empty())
        shared = memory = std::make_shared<FastRAM>(file);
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
    for (std::string line; std::getline(stream, line);)
        isRight &= readLine(line, ++number);
    if (!isRight) {
        std::fprintf(stderr, "FastRAM: ERROR - exit because of configuration failure in '%s'\n", file.c_str());
        throw std::runtime_error("FastRAM: '" + file + "' has errors");
    }
    if (isAllocated)
        allocate();
}

// --- The file

bool FastRAM::readLine(const std::string &line, std::uint64_t number)
{
    const char code = line.empty() ? '\n' : line[0];
    unsigned long long values[3] = {};
    const int count = std::sscanf(line.c_str() + !line.empty(), " %llx %llx %llx", &values[0], &values[1], &values[2]);
    switch (code) {
    case '+':
    case '-':
        return count >= 2 ? setRange(values[0], values[1], code == '+') : refuse("range cannot be empty");
    case '=':
        return count == 3 ? addAlias(values[0], values[1], values[2]) : refuse("aliased ranges cannot be empty, equal or overlapping");
    case 'A':
    case 'D':
        isAllocated = code == 'A';
        if (isTraced)
            std::printf("FastRAM: %s\n", isAllocated ? "Allocate RAM" : "Use platform DMI");
        return true;
    case 'M': {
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
        isTraced = code == 'T';
        return true;
    case 'g':
        std::fprintf(stderr, "FastRAM: WARNING: Global monitor configuration may not match IP being modelled.\n");
        return true;
    case '#':
    case 'S':
        return true;
    default:
        std::fprintf(stderr, "FastRAM: ERROR - Line %llu, Unrecognised code '%c'\n", static_cast<unsigned long long>(number), code);
        return false;
    }
}

bool FastRAM::refuse(const char *reason)
{
    std::fprintf(stderr, "FastRAM: ERROR in Storage - %s\n", reason);
    return false;
}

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
    if (count > slabCount - first)
        return refuse("range size outside of address space size");
    std::fill_n(served.begin() + static_cast<std::ptrdiff_t>(first), count, isServed);
    const std::uint64_t last = base + size - 1;
    if (isTraced)
        std::printf("FastRAM: %s range 0x%02llx_%08llx...%02llx_%08llx\n", isServed ? "Add" : "Remove", base >> 32 | 0ull, base & 0xFFFFFFFFull, last >> 32 | 0ull,
                    last & 0xFFFFFFFFull);
    return true;
}

bool FastRAM::addAlias(std::uint64_t first, std::uint64_t second, std::uint64_t size)
{
    if (first % slabSize || second % slabSize)
        return refuse("aliased range bases must be aligned to slab size");
    if (size % slabSize)
        return refuse("aliased range size must be aligned to slab size");
    const std::uint64_t lower = std::min(first, second), higher = std::max(first, second), addresses = slabCount * slabSize;
    if (higher >= addresses || size > addresses - higher)
        return refuse("aliased range overflows address space size");
    if (size == 0 || higher - lower < size)
        return refuse("aliased ranges cannot be empty, equal or overlapping");
    if (aliases.size() == mostAliases)
        return refuse("alias range table full");
    aliases.push_back({lower >> log2SlabSize, higher >> log2SlabSize, size >> log2SlabSize});
    return setRange(first, size, true) && setRange(second, size, true);
}

// --- The memory

void FastRAM::allocate()
{
    std::uint16_t count = 0;
    for (std::uint64_t slab = 0; slab < slabCount; ++slab) {
        if (!served[slab])
            continue;
        const auto alias = std::ranges::find_if(aliases, [slab](const Alias &range) { return slab - range.second < range.slabs; });
        slabs[slab] = alias == aliases.end() ? count++ : slabs[slab - alias->second + alias->first];
    }
    memory = std::make_unique<CommonRAM>("FastRAM", nullptr, count * slabSize);
}

bool FastRAM::serves(std::string_view master) const
{
    return memory && std::ranges::any_of(masters, [master](const std::string &part) { return part == "ALL" || master.find(part) != master.npos; });
}

bool FastRAM::locate(std::uint64_t address, std::uint64_t &place) const
{
    const std::uint64_t slab = address >> log2SlabSize;
    if (slab >= slabCount || slabs[slab] == none)
        return false;
    place = slabs[slab] * slabSize + address % slabSize;
    return true;
}

FastRAMSwitch::FastRAMSwitch(std::shared_ptr<FastRAM> shared, const std::string &name)
    : memory(std::move(shared))
    , mapper(name + ".fastram", nullptr, TargetCount, {})
{
    control.remap.addBehaviour<&FastRAMSwitch::route>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m", Shared), memory->getPort());
}

std::uint32_t FastRAMSwitch::route(RemapRequest &request)
{
    request.allowDirectAccess = true;
    return memory->locate(request.address, request.targetPage) ? Shared : Platform;
}

}
