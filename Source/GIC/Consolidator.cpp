/*
 * Remembers the level of each input line and reports changes by writing the interrupt's number to
 * a set or clear address of the distributor. setInput() handles a single change, while
 * writeControl() has sendLevels() report the lines that are set when the unit is switched on or
 * off; both go through send(). The registers say which lines are edge-triggered and which are open
 * to Non-secure software, and these settings and the distributor's address can be changed only
 * while the unit is off.
 */
#include "GIC/Consolidator.h"

#include "Framework/TextScanner.h"

#include <algorithm>
#include <bit>

// Turns changes of interrupt lines into writes to the distributor, which treats them like messages of devices.

namespace GICv3 {

// Stops at the first wrong item and returns those before it. wrongItem is that item's index, or -1
// if there is none: "1:2:3, 4:5" gives one entry and wrongItem 1.
std::vector<Consolidator::Settings> Consolidator::Settings::parse(const std::string &text, int &wrongItem)
{
    wrongItem = -1;
    std::vector<Settings> all;
    const auto split = [](const std::string &whole, const char *separators) {
        std::vector<std::string> parts;
        // A run of separators counts as one, so there are no empty parts. At the end of the text,
        // end becomes its size, from where the next search finds nothing and the loop ends.
        for (std::size_t end = 0, start; (start = whole.find_first_not_of(separators, end)) != std::string::npos;) {
            end = std::min(whole.find_first_of(separators, start), whole.size());
            parts.push_back(whole.substr(start, end - start));
        }
        return parts;
    };
    for (const std::string &item : split(text, ", \t\n")) {
        std::vector<std::uint64_t> numbers;
        for (const std::string &part : split(item, ":")) {
            TextScanner scanner(part);
            const auto number = scanner.parseNumberToken();
            if (number && scanner.atEnd())
                numbers.push_back(*number);
            else
                numbers.assign(4, 0); // four numbers make the item wrong, as three are expected
        }
        // Once a part is wrong, the count can't come back to three: further numbers add to the
        // four, and further errors set it to four again.
        if (numbers.size() != 3) {
            wrongItem = static_cast<int>(all.size());
            break;
        }
        all.push_back({numbers[0], std::clamp(static_cast<std::uint32_t>(numbers[1]), 1u, maxInputs), static_cast<std::uint32_t>(numbers[2])});
    }
    return all;
}

Consolidator::Consolidator(const Settings &settings, std::uint32_t implementation, bool hasSecurity, Write write)
    : settings(settings)
    , implementation(implementation)
    , hasSecurity(hasSecurity)
    , write(std::move(write))
    , inputs(maxInputs)
    , frame(*this, registerRows(), &monitor)
{
    // Ports beyond the configured number exist too, but nothing happens when they change.
    for (std::uint32_t i = 0; i < settings.inputs; ++i)
        inputs[i].setValue.addOwnedBehaviour<&Consolidator::setInput>(this, i);
}

// --- Registers

std::span<const qx::FrameRow<Consolidator>> Consolidator::registerRows()
{
    using C = Consolidator;
    using Access = qx::RegisterAccess;
    constexpr auto exists = [](const C &c, unsigned word) { return word < c.words(); };
    // Static, as the returned span refers to it. Non-secure reads see the kinds of Non-secure
    // lines only, with 0 for the others, and read 0 from the group registers.
    static constexpr qx::FrameRow<C> rows[] = {
        {0x000, "GMSI_CTLR", [](C &c, const Access &) -> std::uint64_t { return c.isEnabled; }, qx::set<&C::writeControl>},
        {0x004, "GMSI_TYPER", qx::get<&C::readType>, nullptr},
        {0x008, "GMSI_IIDR", qx::get<&C::implementation>, nullptr},
        {0x010, "GMSI_DISTBASER", qx::get<&C::distributor>, qx::set<&C::writeDistributor>, {.bytes = 8}},
        {0x080, "GMSI_ICFGR#", [](C &c, const Access &access) -> std::uint64_t { return c.edges[access.index] & (access.security == nonSecure ? c.nonSecures[access.index] : ~0u); },
         qx::set<&C::writeKinds>, {.count = maxWords, .exists = exists}},
        {0x100, "GMSI_GROUPR#", [](C &c, const Access &access) -> std::uint64_t { return access.security == secure ? c.nonSecures[access.index] : 0; },
         qx::set<&C::writeGroups>, {.count = maxWords, .exists = exists}},
    };
    return rows;
}

std::uint32_t Consolidator::readType() const
{
    // The first interrupt is in bits 16 to 28 and the number of words less one in bits 0 to 4.
    // With security, first interrupt 100 and two words, this is 0x00640001.
    return std::uint32_t{!hasSecurity} << 31 | (settings.firstInterrupt & 0x1FFF) << 16 | ((words() - 1) & 31);
}

std::uint32_t Consolidator::maskOf(unsigned word) const
{
    // With 40 inputs the last word has 8 lines, so its mask is 0xFF. A multiple of 32 needs the
    // separate case, since the formula would then give 0.
    return word + 1 == words() && settings.inputs % 32 ? (1u << settings.inputs % 32) - 1 : ~0u;
}

// Tests one condition for each call: needsStop refuses writes while the unit is on, otherwise
// Non-secure writes are refused. A refusal is traced here, so callers just return.
bool Consolidator::isRefused(const qx::RegisterAccess &access, bool needsStop, const char *reg) const
{
    const bool isNonSecure = access.security == nonSecure;
    const bool isForbidden = needsStop ? isEnabled : isNonSecure;
    if (isForbidden)
        monitor.fire(UnitEvent::ConsolidatorWriteIgnored, reg, isEnabled, !hasSecurity, isNonSecure);
    return isForbidden;
}

void Consolidator::writeControl(std::uint32_t value, const qx::RegisterAccess &access)
{
    if (isRefused(access, false, "GMSI_CTLR"))
        return;
    const bool wasEnabled = std::exchange(isEnabled, value & 1);
    monitor.fire(UnitEvent::ConsolidatorEnabled, isEnabled);
    // Writing the same value again must not repeat the messages.
    if (wasEnabled == isEnabled)
        return;
    // isEnabled is already false here, but the clearing writes may make devices change their lines
    // at once. The flag lets setInput() still report such changes.
    isStopping = wasEnabled;
    sendLevels(isEnabled);
    isStopping = false;
}

// The register holds the distributor's address times 2^16: send() shifts it back.
void Consolidator::writeDistributor(std::uint64_t value, const qx::RegisterAccess &access)
{
    // Needs both conditions. The second is tested only if the first lets the write pass, so a
    // refused write is traced once.
    if (!isRefused(access, false, "GMSI_DISTBASER") && !isRefused(access, true, "GMSI_DISTBASER"))
        distributor = value & 0xFFFFFFFFF0000;
}

void Consolidator::writeKinds(std::uint32_t value, const qx::RegisterAccess &access)
{
    if (isRefused(access, true, "GMSI_ICFGR"))
        return;
    // Non-secure software changes just its own lines, and the others keep their kind: with edges
    // 0x0F and nonSecures 0x03, writing 0 leaves 0x0C.
    const std::uint32_t writable = access.security == nonSecure ? nonSecures[access.index] : ~0u;
    edges[access.index] = ((edges[access.index] & ~writable) | (value & writable)) & maskOf(access.index);
}

void Consolidator::writeGroups(std::uint32_t value, const qx::RegisterAccess &access)
{
    if (isRefused(access, true, "GMSI_GROUPR"))
        return;
    if (!hasSecurity || access.security == nonSecure)
        return monitor.fire(UnitEvent::ConsolidatorWriteIgnored, "GMSI_GROUPR", false, !hasSecurity, access.security == nonSecure);
    nonSecures[access.index] = value & maskOf(access.index);
}

// --- Lines

void Consolidator::setInput(std::uint32_t input, kq::Signal::State level)
{
    const bool isSet = level == kq::Signal::Set;
    const std::uint32_t bit = 1u << input % 32;
    std::uint32_t &word = levels[input / 32];
    // A repeated level is no change, and the toggling below relies on that.
    if (((word & bit) != 0) == isSet)
        return;
    monitor.fire(UnitEvent::ConsolidatorInputChanged, (settings.firstInterrupt & 0x1FFF) + input, isSet);
    // Recorded even while the unit is off, so that sendLevels() knows the lines when it is
    // switched on.
    word ^= bit;
    // A rising line is reported for both kinds. A falling one is reported only if level-sensitive,
    // as an edge has nothing to take back.
    const bool isTold = isSet || !(edges[input / 32] & bit);
    if (isTold && (isEnabled || isStopping))
        send(input, isSet);
}

// Called when the consolidator is switched on or off. Interrupts of level-sensitive lines only last while it is on: it now sets, or clears,
// those whose lines are set. Edges that come while it is off are lost.
void Consolidator::sendLevels(bool isSet)
{
    // Works on a copy, since a write may lead to setInput() changing levels during the loop. Each
    // round takes the lowest bit left: bit 2 of word 1 is input 34.
    Lines lasting = levels;
    for (unsigned word = 0; word < words(); ++word)
        for (std::uint32_t bits = lasting[word] & ~edges[word]; bits; bits &= bits - 1)
            send(32 * word + std::countr_zero(bits), isSet);
}

void Consolidator::send(std::uint32_t input, bool isSet)
{
    constexpr std::uint64_t setNonSecure = 0x40, clears = 8, isForSecure = 0x10;
    const std::uint32_t id = (settings.firstInterrupt & 0x1FFF) + input;
    // The offsets add up to one of four registers: 0x40 sets and 0x48 clears without security,
    // 0x50 and 0x58 do so with it.
    const std::uint64_t address = (distributor >> 16) + setNonSecure + (isSet ? 0 : clears) + (hasSecurity ? isForSecure : 0);
    const qx::MemoryAttributes attributes{.attributes = hasSecurity ? 0u : +qx::MemoryAttributes::NonSecure, .masterId = ~0u};
    const bool isTaken = write(address, id, attributes);
    monitor.fire(UnitEvent::ConsolidatorWrote, id, !hasSecurity, !isSet, address);
    // A write that isn't taken is traced in addition to the event above, but not repeated.
    if (!isTaken)
        monitor.fire(UnitEvent::ConsolidatorWriteFailed, id, !hasSecurity, !isSet, address);
}

}
