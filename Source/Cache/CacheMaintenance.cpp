#include "Cache/Cache.h"
#include "Cache/Turn.h"

#include <string>

// Maintenance of this cache alone. An instruction cache gives up lines by invalidateInstructions(), also when another master's DVM message
// asks for that. While the cache is held in reset, it ignores maintenance, and mostly reports that. Only maintainAll() still takes
// effect, if it is to invalidate without cleaning. reportIfInReset() does nothing but report DVM messages that come meanwhile.

namespace cache {

namespace {

// Secure software and realms also reach Non-secure lines, and root reaches everything.
bool reaches(std::uint32_t space, std::uint32_t line)
{
    constexpr std::uint32_t nonSecure = 1, root = 2;
    return space == line || space == root || line == nonSecure;
}

// Ends most messages that an operation by address or by set and way was ignored because the cache is held in reset.
constexpr const char *note = "\n           (NOTE that this might be part of a clean-and-invalidate but the cache can't tell.)\n";

// Describes the operation in these messages.
std::string describe(const Cache::Maintenance &operation, const std::string &place, const std::string &operand)
{
    const bool onlyCleans = !operation.invalidates;
    return std::string(onlyCleans ? "a 'clean all by " : operation.cleans ? "an 'clean-and-invalidate-by-" : "an 'invalidate-by-") + place + "' " + operand;
}

}

void Cache::maintainAll(const Maintenance &operation, std::uint32_t space)
{
    const Turn::Holder holder(&turn);
    if (operation.invalidates && !operation.cleans) {
        traces.invalidateAll.fire(space & 1, space);
        return dropAll(space, "Invalidate all cache maintenance operation received whilst dirty lines exist in the cache");
    }
    if (isInReset && operation.invalidates)
        return messages.reportInReset("an 'clean-and-invalidate-all'", " This implies that the core is not\nin reset whilst the cache is?");
    if (isInReset)
        return messages.reportInReset("a 'clean all request'");
    if (codeChanges && operation.invalidates)
        codeChanges->allMayChange();
    for (std::uint32_t i = 0; i < lines.size(); ++i)
        if (lines[i].isValid && reaches(space, lines[i].address.space()))
            clean(lines[i], operation);
}

void Cache::dropAll(std::uint32_t space, const char *reason)
{
    if (codeChanges)
        codeChanges->allMayChange();
    std::vector<Line> lost;
    for (std::uint32_t i = 0; i < lines.size(); ++i) {
        Line &line = lines[i];
        if (!line.isValid || !reaches(space, line.address.space()))
            continue;
        if (line.isDirty && CacheMessages::areWanted())
            lost.push_back(line);
        clean(line, {.cleans = false, .invalidates = true});
    }
    if (!lost.empty())
        messages.reportLoss(reason, lost);
}

void Cache::maintainSetWay(const Maintenance &operation, std::uint32_t set, std::uint32_t way, std::uint32_t space)
{
    using Change = CacheTraceSources::LineChange;
    if (isInReset)
        return messages.reportInReset(describe(operation, "set-way", "set = " + std::to_string(set) + ", way = " + std::to_string(way)), note);
    const Turn::Holder holder(&turn);
    if (codeChanges && operation.invalidates)
        codeChanges->allMayChange();
    Line *const line = lines.at(set, way);
    if (!line)
        return;
    Change change = Change::WasInvalid;
    if (line->isValid) {
        const bool isReached = reaches(space, line->address.space()), wasDirty = line->isDirty;
        change = isReached ? wasDirty ? Change::WasDirty : Change::WasClean : wasDirty ? Change::OtherSpaceDirty : Change::OtherSpaceClean;
        if (isReached) {
            if (wasDirty && !operation.cleans && CacheMessages::areWanted())
                messages.reportLoss("invalidate-by-set" + std::to_string(set) + "-way" + std::to_string(way) + " hit a dirty line ", *line);
            clean(*line, operation);
        }
        if (operation.cleans && !line->isValid)
            change = Change::WasInvalid;
    }
    (operation.cleans ? traces.cleanBySetWay : traces.invalidateBySetWay).fire(lines.indexOf(*line), bool(space & 1), change, space);
}

void Cache::maintainAddress(const Maintenance &operation, SpaceAddress address)
{
    if (isInReset)
        return messages.reportInReset(describe(operation, operation.invalidates ? "address" : "addr", CacheMessages::textOf(address)), operation.cleans && operation.invalidates ? "\n" : note);
    const Turn::Holder holder(&turn);
    if (codeChanges)
        codeChanges->mayChange(address.address());
    Line *const line = lines.find(address);
    if (!line)
        return;
    if (line->isDirty && !operation.cleans && CacheMessages::areWanted())
        messages.reportLoss(CacheMessages::byAddress, *line);
    clean(*line, operation);
}

void Cache::invalidateInstructions(const SpaceAddress *line)
{
    static constexpr Maintenance invalidation{.cleans = false, .invalidates = true};
    if (isInReset)
        return;
    if (line) {
        if (codeChanges)
            codeChanges->mayChange(line->address()); // noted at once, so that cores don't use old code while this cache is busy
        turn.doWhenFree([this, address = *line] { maintainAddress(invalidation, address); });
    } else {
        if (codeChanges)
            codeChanges->allMayChange();
        turn.doWhenFree([this] { maintainAll(invalidation, everySpace); });
    }
}

void Cache::reportIfInReset(const DVM::Message &message) const
{
    if (isInReset)
        messages.reportMaintenanceInReset(message);
}

}
