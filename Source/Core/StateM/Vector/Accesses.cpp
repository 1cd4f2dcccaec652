#include "Core/StateM/Vector/Arithmetic.h"
#include "Memory/CoreMemory.h"
#include "Memory/DataSide/MemoryAccess.h"

// Loads and stores. Each active element is an access of its own, and the first that fails ends the beat: then the vector
// that it would load stays as it is, as does the register with the address.

namespace {

constexpr unsigned lastBeat = VectorUnit::beats - 1;

// Finds an element in the host's memory. Null if it isn't there, as in a device.
template <bool isLoad>
std::uint8_t *findInHost(VectorExecution &execution, std::uint32_t address)
{
    constexpr std::uint32_t offsetBits = 4095;
    if ((address & ~offsetBits) != execution.pageAddress) {
        execution.page = execution.core.memory->getMemoryAccess().getHostPage(address, isLoad);
        execution.pageAddress = address & ~offsetBits;
    }
    return execution.page ? execution.page + (address & offsetBits) : nullptr;
}

template <class Memory>
std::uint32_t load(VectorExecution &execution, std::uint32_t address, Memory &value)
{
    if (address % sizeof(Memory))
        return VectorUnit::Unaligned;
    if (execution.onlyHostMemory) {
        const std::uint8_t *const place = findInHost<true>(execution, address);
        if (place)
            std::memcpy(&value, place, sizeof value);
        return place ? VectorUnit::Finished : VectorUnit::MemoryFault;
    }
    const bool isDone = execution.core.memory->getMemoryAccess().read(address, value);
    if (execution.isAccessTraced)
        execution.core.traceElement(CoreState::IsLoad, address, value, isDone);
    return isDone ? VectorUnit::Finished : VectorUnit::MemoryFault;
}

template <class Memory>
std::uint32_t store(VectorExecution &execution, std::uint32_t address, Memory value)
{
    if (address % sizeof(Memory))
        return VectorUnit::Unaligned;
    if (execution.onlyHostMemory) {
        std::uint8_t *const place = findInHost<false>(execution, address);
        if (place)
            std::memcpy(place, &value, sizeof value);
        return place ? VectorUnit::Finished : VectorUnit::MemoryFault;
    }
    const bool isDone = execution.core.memory->getMemoryAccess().write(address, value);
    if (execution.isAccessTraced)
        execution.core.traceElement(CoreState::IsStore, address, value, isDone);
    return isDone ? VectorUnit::Finished : VectorUnit::MemoryFault;
}

// Loads the active elements of the current beats. The others become zero.
template <class Memory, class Element, class AddressOf>
std::uint32_t loadElements(VectorExecution &execution, const AddressOf &addressOf)
{
    constexpr std::size_t perBeat = VectorUnit::beatBytes / sizeof(Element);
    Lanes<Element> result{};
    for (std::size_t i = execution.beat * perBeat; i < execution.end * perBeat; ++i) {
        if (!execution.isActive<Element>(i))
            continue;
        Memory value{};
        if (const std::uint32_t stop = load(execution, addressOf(i), value))
            return stop;
        result[i] = static_cast<Element>(value);
    }
    execution.writeBytes(execution.d(), result.data(), VectorUnit::bytesOf(execution.beat, execution.end));
    return VectorUnit::Finished;
}

template <class Memory, class Element, class AddressOf>
std::uint32_t storeElements(VectorExecution &execution, const AddressOf &addressOf)
{
    constexpr std::size_t perBeat = VectorUnit::beatBytes / sizeof(Element);
    const auto values = execution.read<Element>(execution.d());
    for (std::size_t i = execution.beat * perBeat; i < execution.end * perBeat; ++i)
        if (execution.isActive<Element>(i))
            if (const std::uint32_t stop = store(execution, addressOf(i), static_cast<Memory>(values[i])))
                return stop;
    return VectorUnit::Finished;
}

// Loads or stores elements that can be smaller in memory than in the vector. When they are loaded, the instruction says whether they have a
// sign.
template <bool isLoad, class Memory, class Element, class AddressOf>
std::uint32_t accessElements(VectorExecution &execution, const AddressOf &addressOf)
{
    using Signed = std::make_signed_t<Memory>;
    if constexpr (!isLoad)
        return storeElements<Memory, Element>(execution, addressOf);
    else if (sizeof(Memory) == sizeof(Element) || execution.bit(28))
        return loadElements<Memory, Element>(execution, addressOf);
    else
        return loadElements<Signed, std::make_signed_t<Element>>(execution, addressOf);
}

// --- Elements that follow each other in memory

// Accesses the whole vector at once if it is within one page of the host's memory. False if that isn't possible.
template <bool isLoad>
bool accessWhole(VectorExecution &execution, std::uint32_t address, std::uint32_t elementBytes)
{
    constexpr std::uint32_t allBytes = 0xFFFF, pageBytes = 4096, vectorBytes = 16;
    if (!execution.onlyHostMemory || execution.active != allBytes || address % elementBytes || address % pageBytes > pageBytes - vectorBytes)
        return false;
    std::uint8_t *const place = findInHost<isLoad>(execution, address);
    std::byte *const vector = execution.core.vectorRegister(execution.d());
    if (place && isLoad) {
        std::memcpy(vector, place, vectorBytes);
        execution.noteWrite(execution.d(), allBytes);
    } else if (place)
        std::memcpy(place, vector, vectorBytes);
    return place;
}

template <bool isLoad, class Memory, class Element>
std::uint32_t accessBlock(VectorExecution &execution, unsigned base)
{
    const std::uint32_t distance = execution.bits(6, 0) * sizeof(Memory), old = execution.general(base);
    const std::uint32_t moved = execution.bit(23) ? old + distance : old - distance, first = execution.bit(24) ? moved : old;
    const bool isWhole = sizeof(Memory) == sizeof(Element) && accessWhole<isLoad>(execution, first, sizeof(Memory));
    const std::uint32_t stop = isWhole ? VectorUnit::Finished : accessElements<isLoad, Memory, Element>(execution, [&](std::size_t i) {
        return first + static_cast<std::uint32_t>(i * sizeof(Memory));
    });
    if (!stop && execution.bit(21) && execution.beat <= lastBeat && execution.end > lastBeat)
        execution.setGeneral(base, moved);
    return stop;
}

template <bool isLoad, class Element>
std::uint32_t accessSame(VectorExecution &execution) { return accessBlock<isLoad, Element, Element>(execution, execution.bits(19, 16)); }

// Bytes in halfwords or words, and halfwords in words
template <bool isLoad>
std::uint32_t accessBytes(VectorExecution &execution)
{
    return execution.bits(8, 7) == 1 ? accessBlock<isLoad, std::uint8_t, std::uint16_t>(execution, execution.bits(18, 16))
                                     : accessBlock<isLoad, std::uint8_t, std::uint32_t>(execution, execution.bits(18, 16));
}
template <bool isLoad>
std::uint32_t accessHalfwords(VectorExecution &execution)
{
    return accessBlock<isLoad, std::uint16_t, std::uint32_t>(execution, execution.bits(18, 16));
}

// --- Elements anywhere in memory: a vector has the distance of each from the address in a general register

template <bool isLoad, class Memory, class Element>
std::uint32_t accessAtDistances(VectorExecution &execution)
{
    constexpr unsigned scale = sizeof(Memory) == 1 ? 0 : sizeof(Memory) == 2 ? 1 : 2;
    const auto distances = execution.read<Element>(execution.m());
    const std::uint32_t base = execution.general(execution.bits(19, 16));
    return accessElements<isLoad, Memory, Element>(execution, [&](std::size_t i) {
        return base + (std::uint32_t{distances[i]} << (execution.bit(0) ? scale : 0));
    });
}

template <bool isLoad, class Memory>
std::uint32_t accessAnywhere(VectorExecution &execution)
{
    switch (execution.bits(8, 7)) {
    case 0:
        if constexpr (sizeof(Memory) == 1)
            return accessAtDistances<isLoad, Memory, std::uint8_t>(execution);
        return VectorUnit::Undefined;
    case 1:
        if constexpr (sizeof(Memory) <= 2)
            return accessAtDistances<isLoad, Memory, std::uint16_t>(execution);
        return VectorUnit::Undefined;
    default: return accessAtDistances<isLoad, Memory, std::uint32_t>(execution);
    }
}

// Distance of a doubleword's lower or upper word from its address: big-endian memory has the upper one first.
std::uint32_t placeInDoubleword(const VectorExecution &execution, std::size_t word)
{
    return (word ^ std::size_t{execution.core.memory->isBigEndian()}) * 4;
}

// Each beat accesses one word of a doubleword. Of a doubleword's distance, only the lower half counts.
template <bool isLoad>
std::uint32_t accessDoublewords(VectorExecution &execution)
{
    const auto distances = execution.read<std::uint32_t>(execution.m());
    const std::uint32_t base = execution.general(execution.bits(19, 16));
    return accessElements<isLoad, std::uint32_t, std::uint32_t>(execution, [&](std::size_t i) {
        return base + (distances[i & ~std::size_t{1}] << (execution.bit(0) ? 3 : 0)) + placeInDoubleword(execution, i % 2);
    });
}

// --- Elements anywhere in memory: a vector has their addresses, to which the instruction adds a constant, and may write the sums back

template <bool isLoad, unsigned elementBytes>
std::uint32_t accessAtAddresses(VectorExecution &execution)
{
    constexpr std::size_t words = elementBytes / 4;
    const unsigned vector = execution.n();
    const std::uint32_t distance = execution.bits(6, 0) * elementBytes;
    auto addresses = execution.read<std::uint32_t>(vector);
    const auto moved = [&](std::size_t i) { return execution.bit(23) ? addresses[i] + distance : addresses[i] - distance; };
    const std::uint32_t stop = accessElements<isLoad, std::uint32_t, std::uint32_t>(execution, [&](std::size_t i) {
        return moved(i / words * words) + (words == 1 ? 0 : placeInDoubleword(execution, i % words));
    });
    if (stop || !execution.bit(21))
        return stop;
    std::uint32_t changed = 0;
    for (unsigned i = execution.beat; i < execution.end; ++i) {
        if ((i + 1) % words)
            continue;
        const std::size_t first = i / words * words;
        addresses[first] = moved(first);
        changed |= 0xF << first * 4;
    }
    execution.writeBytes(vector, addresses.data(), changed);
    return VectorUnit::Finished;
}

// --- Structures of two or four elements (VLD2, VLD4, VST2, VST4), each of which belongs to another vector. Two or four instructions
// --- together access a whole block. Predicates and the end of an array don't matter.

// The word of the block that each beat accesses, for each of the two or four instructions
constexpr std::uint8_t wordsOfTwo[][4] = {{0, 1, 6, 7}, {2, 3, 4, 5}};
constexpr std::uint8_t wordsOfFour[][4] = {{0, 1, 10, 11}, {2, 3, 12, 13}, {4, 5, 14, 15}, {6, 7, 8, 9}};

template <bool isLoad, unsigned registers, class Element>
std::uint32_t accessStructures(VectorExecution &execution)
{
    const unsigned base = execution.bits(19, 16);
    const std::uint32_t address = execution.general(base);
    constexpr std::uint32_t pageBytes = 4096, blockBytes = registers * 16;
    const bool isOnOnePage = execution.onlyHostMemory && address % sizeof(Element) == 0 && address % pageBytes <= pageBytes - blockBytes;
    std::uint8_t *const block = isOnOnePage ? findInHost<isLoad>(execution, address) : nullptr;
    for (unsigned beat = execution.beat; beat < execution.end; ++beat) {
        const std::uint32_t word = registers == 2 ? wordsOfTwo[execution.bit(5)][beat] : wordsOfFour[execution.bits(6, 5)][beat];
        for (std::uint32_t place = word * 4; place < word * 4 + 4; place += sizeof(Element)) {
            const std::uint32_t index = place / sizeof(Element);
            const unsigned vector = (execution.d() + index % registers) % 8, offset = index / registers * sizeof(Element);
            std::byte *const element = execution.core.vectorRegister(vector) + offset;
            if (isLoad)
                execution.noteWrite(vector, ((1u << sizeof(Element)) - 1) << offset);
            if (block) {
                isLoad ? std::memcpy(element, block + place, sizeof(Element)) : std::memcpy(block + place, element, sizeof(Element));
                continue;
            }
            Element value{};
            std::memcpy(&value, element, sizeof value);
            if (const std::uint32_t stop = isLoad ? load(execution, address + place, value) : store(execution, address + place, value))
                return stop;
            if (isLoad)
                std::memcpy(element, &value, sizeof value);
        }
    }
    if (execution.bit(21) && execution.end > lastBeat)
        execution.setGeneral(base, address + registers * 16);
    return VectorUnit::Finished;
}

template <bool isLoad, unsigned registers>
std::uint32_t accessInterleaved(VectorExecution &execution)
{
    execution.isOutsideBlocks = true;
    switch (execution.bits(8, 7)) {
    case 0: return accessStructures<isLoad, registers, std::uint8_t>(execution);
    case 1: return accessStructures<isLoad, registers, std::uint16_t>(execution);
    default: return accessStructures<isLoad, registers, std::uint32_t>(execution);
    }
}

constexpr OvalinRow rows[] = {
    {OvalinEncoding::VLDR_T1, accessBytes<true>},
    {OvalinEncoding::VLDR_T2, accessHalfwords<true>},
    {OvalinEncoding::VLDR_T5, accessSame<true, std::uint8_t>},
    {OvalinEncoding::VLDR_T6, accessSame<true, std::uint16_t>},
    {OvalinEncoding::VLDR_T7, accessSame<true, std::uint32_t>},
    {OvalinEncoding::VLDR_v_T1, accessAnywhere<true, std::uint8_t>},
    {OvalinEncoding::VLDR_v_T2, accessAnywhere<true, std::uint16_t>},
    {OvalinEncoding::VLDR_v_T3, accessAnywhere<true, std::uint32_t>},
    {OvalinEncoding::VLDR_v_T4, accessDoublewords<true>},
    {OvalinEncoding::VLDR_v_T5, accessAtAddresses<true, 4>},
    {OvalinEncoding::VLDR_v_T6, accessAtAddresses<true, 8>},
    {OvalinEncoding::VLD2_T1, accessInterleaved<true, 2>},
    {OvalinEncoding::VLD4_T1, accessInterleaved<true, 4>},
    {OvalinEncoding::VSTR_T1, accessBytes<false>},
    {OvalinEncoding::VSTR_T2, accessHalfwords<false>},
    {OvalinEncoding::VSTR_T5, accessSame<false, std::uint8_t>},
    {OvalinEncoding::VSTR_T6, accessSame<false, std::uint16_t>},
    {OvalinEncoding::VSTR_T7, accessSame<false, std::uint32_t>},
    {OvalinEncoding::VSTR_v_T1, accessAnywhere<false, std::uint8_t>},
    {OvalinEncoding::VSTR_v_T2, accessAnywhere<false, std::uint16_t>},
    {OvalinEncoding::VSTR_v_T3, accessAnywhere<false, std::uint32_t>},
    {OvalinEncoding::VSTR_v_T4, accessDoublewords<false>},
    {OvalinEncoding::VSTR_v_T5, accessAtAddresses<false, 4>},
    {OvalinEncoding::VSTR_v_T6, accessAtAddresses<false, 8>},
    {OvalinEncoding::VST2_T1, accessInterleaved<false, 2>},
    {OvalinEncoding::VST4_T1, accessInterleaved<false, 4>},
};

}

std::span<const OvalinRow> vectorAccesses() { return rows; }
