#include "GIC/ChipLink.h"

#include "GIC/Distributor.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace GICv3 {

namespace {

enum Type : unsigned { LPIRequest = 0, RegisterWriteRequest = 4, RegisterWriteAnswer = 5, SharedInterrupt = 8, SoftwareInterrupt = 9 };
// What happens to a shared interrupt
enum Operation : unsigned { Generate = 0, Accepted = 1, Recall = 2, EndedElsewhere = 3, Return = 4, ReturnAccepted = 5, End = 6, EndAccepted = 7 };
// Registers beyond those of shared interrupts
enum Code : unsigned { InputCode = 20, OwnerCode = 22, ChipCode = 23 };
// What a write to the owner's register is about
enum OwnerCommand : std::uint64_t { NewOwner = 0, NewControl = 1, Join = 2 };
constexpr unsigned ownerCommandShift = 32, ownerShift = 36;

constexpr std::uint64_t online = 1, chipAddress = 0xFFFFFFFF0000;
constexpr unsigned blocksShift = 3, firstBlockShift = 9, allBlocks = 62, ordinaryBlocks = 30;
constexpr std::uint32_t groupEnables = 7, agreed = 0xF7;

constexpr std::uint64_t field(std::uint64_t word, unsigned msb, unsigned lsb) { return word >> lsb & (~std::uint64_t{0} >> (63 - msb + lsb)); }

// Numbers of extended interrupts need one more bit than there are, which is free.
constexpr std::uint64_t idField(std::uint32_t id, unsigned extendedBit) { return std::uint64_t{id & 0x3FF} << 16 | std::uint64_t{id >= firstExtendedShared} << extendedBit; }
constexpr std::uint32_t idOf(std::uint64_t word, unsigned extendedBit) { return static_cast<std::uint32_t>(field(word, 25, 16) + (word >> extendedBit & 1) * firstExtendedShared); }
constexpr unsigned extendedInLong = 31, extendedInShort = 26;

unsigned lengthOf(std::uint64_t word, std::uint64_t next)
{
    switch (field(word, 3, 0)) {
    case LPIRequest:
        return 8;
    case RegisterWriteRequest:
        return field(word, 23, 19) == OwnerCode && field(word >> 32 | next << 32, 33, 32) == Join ? 20 : 12;
    case RegisterWriteAnswer:
        return 2;
    case SharedInterrupt: {
        const unsigned operation = static_cast<unsigned>(field(word, 6, 4));
        return operation == Generate || operation == Recall || operation == EndedElsewhere ? 8 : 4;
    }
    case SoftwareInterrupt:
        return field(word, 6, 5) ? 2 : 8;
    default:
        return 2;
    }
}

// While the table changes, no other change begins.
class Change {
public:
    explicit Change(bool &isBusy) : isBusy(isBusy) { isBusy = true; }
    ~Change() { isBusy = false; }

private:
    bool &isBusy;
};

}

ChipLink::ChipLink(Distributor &distributor, QXBusMaster &bus, const Configuration &configuration)
    : distributor(distributor)
    , bus(bus)
    , configuration(configuration)
    , number(static_cast<std::uint8_t>(configuration.chip))
{
}

void ChipLink::reset()
{
    state = Disconnected;
    isBusy = isLeaving = false;
    for (Chip &chip : chips)
        chip.isOnline = false;
    guests.clear();
}

// --- Messages

void ChipLink::send(std::uint8_t chip, const Message &message)
{
    std::array<std::uint64_t, 3> words = message.words;
    const int log2Size = message.length == 2 ? 1 : message.length % 8 ? 2 : 3;
    bus.writeBurst(chips[chip % maxChips].address + port, words.data(), log2Size, message.length >> log2Size);
}

void ChipLink::receive(std::uint32_t offset, unsigned bytes, std::uint64_t value)
{
    if (offset == port)
        incoming = {{}, 0};
    const unsigned place = offset - port;
    if (place != incoming.length || place + bytes > portSize)
        return;
    std::memcpy(reinterpret_cast<std::uint8_t *>(incoming.words.data()) + place, &value, bytes);
    incoming.length += bytes;
    if (incoming.length < lengthOf(incoming.words[0], incoming.words[1]))
        return;
    const Message message = std::exchange(incoming, {{}, 0}); // answers may bring new ones
    handle(message);
}

void ChipLink::handle(const Message &message)
{
    const std::uint64_t word = message.words[0];
    switch (field(word, 3, 0)) {
    case LPIRequest:
        distributor.receiveMessage(static_cast<std::uint32_t>(field(word, 47, 32)), static_cast<std::uint32_t>(field(word, 31, 16)), field(word, 7, 7));
        return;
    case RegisterWriteRequest:
        return handleRegisterWrite(message);
    case RegisterWriteAnswer:
        answer = !field(word, 7, 6);
        return;
    case SharedInterrupt:
        return handleInterrupt(message);
    case SoftwareInterrupt:
        if (field(word, 6, 5) == 0) {
            distributor.receiveRemoteSGI(word);
            send(static_cast<std::uint8_t>(field(word, 63, 60)), {{SoftwareInterrupt | 1u << 5 | std::uint64_t{number} << 12}, 2});
        }
        return;
    default:
        return;
    }
}

// --- Shared interrupts

std::uint8_t ChipLink::ownerOf(std::uint32_t id) const
{
    const unsigned block = id >= firstShared && id < firstShared + 32 * ordinaryBlocks           ? (id - firstShared) / 32
                           : id >= firstExtendedShared && configuration.extendedSharedInterrupts ? ordinaryBlocks + (id - firstExtendedShared) / 32
                                                                                                 : allBlocks;
    for (std::uint8_t chip = 0; chip < maxChips && block < allBlocks; ++chip)
        if (chips[chip].isOnline && block - chips[chip].firstBlock < chips[chip].blocks)
            return chip;
    return nobody;
}

std::optional<std::uint32_t> ChipLink::interruptOfInput(std::uint32_t id) const
{
    if (!isOnline() || id >= firstExtendedShared)
        return id;
    const std::uint32_t first = (chips[number].firstBlock + 1u) * 32, own = id - firstShared + first;
    return own < first + chips[number].blocks * 32u ? std::optional(own) : std::nullopt;
}

std::uint8_t ChipLink::chipOf(std::uint32_t affinity) const
{
    const auto chip = static_cast<std::uint8_t>(affinity >> 8 * configuration.chipLevel);
    return isOnline() && chip < maxChips && chip != number && chips[chip].isOnline ? chip : +nobody;
}

void ChipLink::give(std::uint8_t chip, std::uint32_t id, const DistributorInterrupt &interrupt, std::uint32_t affinity)
{
    constexpr std::uint64_t isPending = 1 << 10;
    send(chip, {{SharedInterrupt | Generate << 4 | isPending | idField(id, extendedInLong) | std::uint64_t{interrupt.priority} >> 3 << 26
                 | std::uint64_t{affinity & 0xFFFFFF} << 32 | std::uint64_t{interrupt.isGroup1} << 56 | std::uint64_t{number} << 60}, 8});
}

bool ChipLink::takeBack(std::uint8_t chip, std::uint32_t id)
{
    constexpr std::uint64_t everything = 7 << 7;
    wasPending = false;
    recalled = id;
    send(chip, {{SharedInterrupt | Recall << 4 | everything | idField(id, extendedInLong) | std::uint64_t{number} << 60}, 8});
    recalled = none;
    return wasPending;
}

void ChipLink::ended(std::uint32_t id, bool isPending)
{
    const std::uint8_t owner = ownerOf(id);
    if (owner == nobody)
        return;
    if (guests.erase(id))
        send(owner, {{SharedInterrupt | Return << 4 | std::uint64_t{isPending} << 10 | std::uint64_t{number} << 12 | idField(id, extendedInShort) | std::uint64_t{number} << 28}, 4});
    else
        send(owner, {{SharedInterrupt | EndedElsewhere << 4 | idField(id, extendedInLong) | std::uint64_t{number} << 60}, 8});
}

void ChipLink::handleInterrupt(const Message &message)
{
    const std::uint64_t word = message.words[0];
    const std::uint32_t longId = idOf(word, extendedInLong), shortId = idOf(word, extendedInShort);
    const auto longSource = static_cast<std::uint8_t>(field(word, 63, 60)), shortSource = static_cast<std::uint8_t>(field(word, 31, 28));
    switch (field(word, 6, 4)) {
    case Generate: {
        const std::uint32_t chipLevel = configuration.chipLevel == 3 ? std::uint32_t{number} << 24 : 0;
        guests.insert(longId);
        send(longSource, {{SharedInterrupt | Accepted << 4 | 1 << 7 | 1 << 10 | idField(longId, extendedInShort) | std::uint64_t{number} << 28}, 4});
        distributor.receiveInterrupt(longId, static_cast<std::uint8_t>(field(word, 30, 26) << 3), field(word, 56, 56), static_cast<std::uint32_t>(field(word, 55, 32)) | chipLevel);
        return;
    }
    case Recall: {
        const bool isHere = guests.erase(longId), isPending = isHere && distributor.dropInterrupt(longId);
        send(longSource, {{SharedInterrupt | Return << 4 | std::uint64_t{!isHere} << 9 | std::uint64_t{isPending} << 10 | std::uint64_t{number} << 12 | idField(longId, extendedInShort)
                           | std::uint64_t{number} << 28}, 4});
        return;
    }
    case Return:
        wasPending = field(word, 10, 10);
        send(shortSource, {{SharedInterrupt | ReturnAccepted << 4 | std::uint64_t{number} << 28}, 4});
        if (shortId != recalled)
            distributor.interruptReturned(shortId, wasPending);
        return;
    case EndedElsewhere:
        distributor.endInterrupt(longId);
        return;
    default:
        return;
    }
}

// --- Registers of other chips

bool ChipLink::write(std::uint8_t chip, unsigned code, unsigned index, std::uint64_t value, bool isNonSecure, unsigned size, unsigned firstByte)
{
    const std::uint64_t header = RegisterWriteRequest | isNonSecure << 4 | firstByte << 5 | (index & 31) << 8 | (index >> 5 & 63) << 13 | code << 19 | (size - 1) << 24 | number << 28;
    const bool joins = code == OwnerCode && field(value, 33, 32) == Join;
    const std::uint64_t address = chips[number].address;
    const std::optional<bool> outer = std::exchange(answer, std::nullopt);
    send(chip, {{(header & 0xFFFFFFFF) | value << 32, value >> 32 | (joins ? address << 32 : 0), joins ? address >> 32 : 0}, joins ? 20u : 12u});
    return std::exchange(answer, outer).value_or(false);
}

bool ChipLink::writeToAll(unsigned code, unsigned index, std::uint64_t value, std::uint8_t but)
{
    bool isAccepted = true;
    for (std::uint8_t chip = 0; chip < maxChips; ++chip)
        if (chips[chip].isOnline && chip != number && chip != but)
            isAccepted &= write(chip, code, index, value);
    return isAccepted;
}

void ChipLink::acknowledge(std::uint8_t chip, bool isRefused, bool isDeferred)
{
    send(chip, {{RegisterWriteAnswer | std::uint64_t{isDeferred} << 6 | std::uint64_t{isRefused} << 7 | std::uint64_t{number} << 12}, 2});
}

void ChipLink::forward(std::uint32_t id, const RegisterWrite &request)
{
    const std::uint8_t owner = ownerOf(id);
    if (isBusy || owner == nobody)
        return;
    const unsigned firstByte = static_cast<unsigned>(std::countr_zero(request.bits)) / 8, size = static_cast<unsigned>(std::popcount(request.bits)) / 8;
    write(owner, request.code, request.index, request.value, request.isNonSecure, std::max(size, 1u), firstByte);
}

void ChipLink::forwardInput(std::uint32_t id, bool level, bool isMessage, bool isNonSecure)
{
    const std::uint8_t owner = ownerOf(id);
    if (!isBusy && owner != nobody)
        write(owner, InputCode, 0, id | std::uint64_t{!level} << 32 | std::uint64_t{!isMessage} << 33, isNonSecure, 4);
}

void ChipLink::handleRegisterWrite(const Message &message)
{
    const std::uint64_t header = message.words[0], value = message.words[0] >> 32 | message.words[1] << 32;
    const auto source = static_cast<std::uint8_t>(field(header, 31, 28));
    const unsigned code = static_cast<unsigned>(field(header, 23, 19)), index = static_cast<unsigned>(field(header, 12, 8) | field(header, 18, 13) << 5);
    const bool isNonSecure = field(header, 4, 4);
    if (isBusy)
        return acknowledge(source, false, true);
    if (code == InputCode) {
        acknowledge(source);
        const auto id = static_cast<std::uint32_t>(value);
        const bool level = !field(value, 32, 32);
        return field(value, 33, 33) ? distributor.setOwnInput(id, level) : distributor.setByMessage(id, level, isNonSecure);
    }
    if (code < InputCode) {
        acknowledge(source);
        const unsigned size = static_cast<unsigned>(field(header, 26, 24)) + 1, firstByte = static_cast<unsigned>(field(header, 7, 5));
        return distributor.writeForOther({code, index, value, ~std::uint64_t{0} >> (64 - 8 * size) << 8 * firstByte, isNonSecure});
    }
    if (code == ChipCode)
        return handleChip(source, index, value);

    const bool isTableOwner = isOnline() && tableOwner == number;
    const auto newOwner = static_cast<std::uint8_t>(field(value, ownerShift + 3, ownerShift));
    switch (field(value, ownerCommandShift + 1, ownerCommandShift)) {
    case NewOwner:
        if (isTableOwner)
            return acknowledge(source, !moveOwner(newOwner));
        tableOwner = newOwner;
        return acknowledge(source);
    case NewControl:
        acknowledge(source);
        return isTableOwner ? broadcastControl(static_cast<std::uint32_t>(value)) : distributor.setControl(static_cast<std::uint32_t>(value));
    case Join: {
        chips[source].address = (message.words[1] >> 32 | message.words[2] << 32) & chipAddress;
        const bool isRefused = state != Disconnected;
        if (isRefused) {
            leave();
        } else {
            distributor.setControl(static_cast<std::uint32_t>(value));
            tableOwner = newOwner;
            state = Updating;
        }
        return acknowledge(source, isRefused);
    }
    default:
        return;
    }
}

// --- The table of chips

std::uint64_t ChipLink::entryOf(unsigned chip) const
{
    const Chip &entry = chips[chip];
    return entry.isOnline | std::uint64_t{entry.blocks} << blocksShift | std::uint64_t{entry.firstBlock} << firstBlockShift | entry.address;
}

void ChipLink::setEntry(unsigned chip, std::uint64_t value)
{
    Chip &entry = chips[chip];
    entry.isOnline = value & online;
    const auto first = static_cast<unsigned>(field(value, 14, 9));
    if (first >= allBlocks)
        return;
    entry.firstBlock = static_cast<std::uint8_t>(first);
    entry.blocks = static_cast<std::uint8_t>(std::min(static_cast<unsigned>(field(value, 8, 3)), allBlocks - first));
    entry.address = value & chipAddress;
}

// Before version 4.1, software finds the fields elsewhere.
std::uint64_t ChipLink::readChip(unsigned chip) const
{
    const std::uint64_t entry = entryOf(chip);
    if (configuration.hasVirtualCoreTable)
        return entry;
    return (entry & (chipAddress | 3)) | field(entry, 7, 3) << 5 | field(entry, 14, 9) << 10;
}

void ChipLink::writeChip(unsigned chip, std::uint64_t value)
{
    if (!configuration.hasVirtualCoreTable)
        value = (value & (chipAddress | 3)) | field(value, 9, 5) << blocksShift | field(value, 15, 10) << firstBlockShift;
    const bool isWanted = value & online;
    if (state == Updating || isBusy)
        return;
    if (isOnline()) {
        if (isWanted == chips[chip].isOnline) {
            if (!isWanted)
                setEntry(chip, value);
        } else if (tableOwner == number) {
            changeChip(chip, value);
        } else {
            write(tableOwner, ChipCode, chip, value);
        }
        return;
    }
    if (!isWanted)
        return setEntry(chip, value);
    if (chips[chip].isOnline || !hasQuietControl() || (chip != number && overlapsOthers(chip, value)))
        return;
    // The first one owns the table.
    tableOwner = number;
    state = Consistent;
    chips[number].isOnline = true;
    if (chip == number)
        setEntry(chip, value);
    else
        connect(chip, value);
}

void ChipLink::writeOwner(std::uint32_t value)
{
    const std::uint8_t wanted = value >> 4 & 15;
    if (wanted == tableOwner || state == Updating || isBusy)
        return;
    if (!isOnline())
        tableOwner = wanted;
    else if (tableOwner == number)
        moveOwner(wanted);
    else
        write(tableOwner, OwnerCode, 0, std::uint64_t{wanted} << ownerShift);
}

bool ChipLink::writeControl(std::uint32_t value)
{
    if (!isOnline() || !((value ^ distributor.getControl()) & agreed))
        return false;
    if (tableOwner == number)
        broadcastControl(value);
    else if (!isBusy)
        write(tableOwner, OwnerCode, 0, value | NewControl << ownerCommandShift, false, 4);
    return true;
}

void ChipLink::broadcastControl(std::uint32_t value)
{
    {
        const Change change(isBusy);
        writeToAll(OwnerCode, 0, value | NewControl << ownerCommandShift);
    }
    distributor.setControl(value);
}

bool ChipLink::hasQuietControl() const
{
    return !(distributor.getControl() & groupEnables);
}

bool ChipLink::overlapsOthers(unsigned chip, std::uint64_t value) const
{
    const auto first = static_cast<unsigned>(field(value, 14, 9)), end = first + static_cast<unsigned>(field(value, 8, 3));
    for (unsigned other = 0; other < maxChips; ++other)
        if (const Chip &entry = chips[other]; other != chip && entry.isOnline && first < entry.firstBlock + entry.blocks && entry.firstBlock < end)
            return true;
    return false;
}

bool ChipLink::changeChip(unsigned chip, std::uint64_t value)
{
    if (!hasQuietControl())
        return false;
    return value & online ? !chips[chip].isOnline && !overlapsOthers(chip, value) && connect(chip, value) : disconnect(chip, value);
}

// The new chip gets the table, then all get its entry.
bool ChipLink::connect(unsigned chip, std::uint64_t value)
{
    const Change change(isBusy);
    const auto target = static_cast<std::uint8_t>(chip);
    chips[chip].address = value & chipAddress;
    bool isAccepted = write(target, OwnerCode, 0, std::uint64_t{tableOwner} << ownerShift | Join << ownerCommandShift | distributor.getControl(), false);
    for (unsigned known = 0; known < maxChips && isAccepted; ++known)
        if (chips[known].isOnline)
            isAccepted = write(target, ChipCode, known, entryOf(known));
    isAccepted = isAccepted && writeToAll(ChipCode, chip, value) && write(target, ChipCode, chip, value);
    if (isAccepted)
        setEntry(chip, value);
    return isAccepted;
}

// It gives back what it has, and has left when it is told a second time.
bool ChipLink::disconnect(unsigned chip, std::uint64_t value)
{
    if (chip == number) {
        if (std::ranges::count(chips, true, &Chip::isOnline) > 1)
            return false;
        setEntry(chip, value);
        leave();
        return true;
    }
    const Change change(isBusy);
    const auto target = static_cast<std::uint8_t>(chip);
    const bool isAccepted = write(target, ChipCode, chip, value) && writeToAll(ChipCode, chip, value, target) && write(target, ChipCode, chip, value);
    if (isAccepted)
        setEntry(chip, value);
    return isAccepted;
}

bool ChipLink::moveOwner(std::uint8_t chip)
{
    if (chip >= maxChips || !chips[chip].isOnline || !hasQuietControl())
        return false;
    const Change change(isBusy);
    if (!writeToAll(OwnerCode, 0, std::uint64_t{chip} << ownerShift))
        return false;
    tableOwner = chip;
    return true;
}

void ChipLink::handleChip(std::uint8_t source, unsigned chip, std::uint64_t value)
{
    chip %= maxChips;
    if (isOnline() && tableOwner == number)
        return acknowledge(source, !changeChip(chip, value));
    if (chip == number && !(value & online)) {
        if (!std::exchange(isLeaving, !isLeaving)) {
            for (const std::uint32_t id : std::set(guests))
                ended(id, distributor.dropInterrupt(id));
            return acknowledge(source);
        }
        leave();
    } else if (chip == number && state == Updating) {
        state = Consistent;
    }
    setEntry(chip, value);
    acknowledge(source);
}

void ChipLink::leave()
{
    state = Disconnected;
    isLeaving = false;
    chips[number].isOnline = false;
}

// --- Interrupts for cores of other chips

void ChipLink::sendSGI(std::uint64_t command, bool toAll)
{
    const std::uint64_t id = field(command, 15, 12), reg = field(command, 5, 4), isNonSecure = field(command, 6, 6);
    std::uint64_t message = SoftwareInterrupt | isNonSecure << 4 | std::uint64_t{toAll} << 7 | id << 8 | reg << 12 | std::uint64_t{number} << 60;
    if (toAll) {
        for (std::uint8_t chip = 0; chip < maxChips; ++chip)
            if (chips[chip].isOnline && chip != number)
                send(chip, {{message}, 8});
        return;
    }
    message |= field(command, 47, 16) << 16;
    const std::uint32_t affinity = static_cast<std::uint32_t>(field(command, 39, 32) << 8 | field(command, 47, 40) << 16 | field(command, 55, 48) << 24);
    if (const std::uint8_t chip = chipOf(affinity); chip != nobody)
        send(chip, {{message}, 8});
}

bool ChipLink::sendMessage(std::uint32_t core, std::uint32_t id, bool isPending)
{
    const auto chip = static_cast<std::uint8_t>(core >> configuration.coreNumberBits);
    if (!isOnline() || chip >= maxChips || chip == number || !chips[chip].isOnline)
        return false;
    send(chip, {{LPIRequest | std::uint64_t{isPending} << 7 | std::uint64_t{id & 0xFFFF} << 16 | std::uint64_t{core & coreMask()} << 32 | std::uint64_t{number} << 60}, 8});
    return true;
}

}
