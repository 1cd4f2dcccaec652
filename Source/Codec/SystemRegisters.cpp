#include "Codec/SystemRegisters.h"

#include "Codec/Categories.h"
#include "Framework/Bits.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

// Finds the registers that MRS and MSR name in A64 by their encodings. A register only exists if the context's architecture has what it
// needs.

namespace Icodec {

namespace {

using enum RegisterKind;

// Bits of an entry. A register exists if the context has one of its "states", and all other things that it needs.
constexpr std::uint64_t inA64 = bit(22), withDotProduct = bit(25), withJavascript = bit(26), states = 0x7f00000;
constexpr std::uint64_t Version8 = bit(29), Read = bit(30), Write = bit(31), HostExtensions = bit(32), LimitedOrdering = bit(33),
                        PrivilegedAccessNever = bit(34), UserAccessOverride = bit(35), ErrorRecords = bit(39),
                        StatisticalProfiling = bit(40), AuthenticatedAddresses = bit(42), LargeCaches = bit(43),
                        TraceUnit = bit(28);
// Registers that need one of these features, and not just the A64 state.
constexpr std::uint64_t LaterInstructions = withDotProduct | withJavascript;

constexpr struct Row {
    RegisterKind kind;
    std::string_view name;
    std::uint8_t encoding[5];
    std::uint64_t needs = 0;
    unsigned count = 1, distance = 1, first = 0;
} rows[] = {
#include "Codec/SystemRegisters.inc"
};

constexpr std::uint32_t encodingMask = 0xfffff;

// How records identify a register. Bits 19-0 of the entry are the encoding, a hexadecimal digit each for op0, op1, CRn, CRm and op2. Above
// are the states in which the register exists (26-20) and what else it needs (43-28).
struct SystemRegister {
    std::uint64_t entry;
    const char *name;
};

std::uint32_t encodingOf(const SystemRegister &systemRegister)
{
    return systemRegister.entry & encodingMask;
}

struct Registers {
    std::vector<SystemRegister> ofKind[4]; // sorted by encoding
    std::deque<std::string> names;

    Registers()
    {
        for (const Row &row : rows)
            for (unsigned index = 0; index < row.count; index++)
                add(row, index);
        for (std::vector<SystemRegister> &list : ofKind)
            std::stable_sort(list.begin(), list.end(), [](const SystemRegister &a, const SystemRegister &b) {
                return encodingOf(a) < encodingOf(b);
            });
    }

    void add(const Row &row, unsigned index)
    {
        const auto [op0, op1, crn, crm, op2] = row.encoding;
        const unsigned last = crm * 8 + op2 + index * row.distance;
        const std::uint64_t state = row.needs & states ? 0 : inA64, unit = row.kind == Trace ? TraceUnit : 0;
        std::string name(row.name);
        if (const std::size_t position = name.find('#'); position != name.npos)
            name.replace(position, 1, std::to_string(row.first + index));
        names.push_back(std::move(name));
        ofKind[static_cast<unsigned>(row.kind)].push_back(
            {row.needs | state | unit | static_cast<std::uint64_t>(op0) << 16 | op1 << 12 | crn << 8 | last / 8 << 4 | last % 8,
             names.back().c_str()});
    }
};

const std::vector<SystemRegister> &registersOf(RegisterKind kind)
{
    static const Registers registers;
    return registers.ofKind[static_cast<unsigned>(kind)];
}

std::uint64_t available(const CodecContext &context)
{
    constexpr struct {
        Feature feature;
        std::uint64_t means;
    } features[] = {
        {hasDotProduct, withDotProduct},
        {hasV83JSC, withJavascript},
        {has64BitSystem, TraceUnit},
        {hasV8Registers, Version8},
        {hasVirtualizationHost, HostExtensions},
        {hasLimitedOrdering, LimitedOrdering},
        {hasPrivAccessNever, PrivilegedAccessNever},
        {hasUAO, UserAccessOverride},
        {hasRAS, ErrorRecords},
        {hasStatisticalProfiling, StatisticalProfiling},
        {hasV83AddrSign, AuthenticatedAddresses},
        {hasLargeCacheIds, LargeCaches},
    };
    std::uint64_t result = inA64;
    for (const auto &row : features)
        result |= context.has(row.feature) ? row.means : 0;
    return result;
}

// Each kind of register has categories of its own for reads and writes, and an error for unknown registers.
constexpr struct {
    RegisterKind kind;
    Category read, write;
    Result unknown;
} moves[] = {
    {Special, MrsSpec, MsrSpecReg, 0x30000047},
    {System, MrsSys, MsrSysReg, 0x30000048},
    {Debug, MrsDebug, MsrDebugReg, 0x30000049},
    {Trace, MrsTrace, MsrTraceReg, 0x3000004e},
};

constexpr std::uint64_t flags = 0x433420;

// Returns null if the context lacks the register, or if it has it, but not for this direction.
const SystemRegister *findSystemRegister(const CodecContext &context, RegisterKind kind, std::uint32_t encoding, bool isRead)
{
    const std::uint64_t mask = available(context) | (isRead ? Read : Write);
    const std::vector<SystemRegister> &registers = registersOf(kind);
    auto candidate = std::lower_bound(registers.begin(), registers.end(), encoding,
                                      [](const SystemRegister &a, std::uint32_t b) { return encodingOf(a) < b; });
    for (; candidate != registers.end() && encodingOf(*candidate) == encoding; ++candidate) {
        const std::uint64_t needs = candidate->entry & ~std::uint64_t{encodingMask} & ~states;
        if (candidate->entry & mask & states && !(needs & ~mask))
            return &*candidate;
    }
    return nullptr;
}

} // namespace

const char *systemRegisterName(RegisterKind kind, std::uint64_t entry)
{
    constexpr const char *unknown[]
        = {"*Illegal*Icodec::GenericSpecReg", "*Illegal*Icodec::GenericSysReg", "*Illegal*Icodec::GenericDebugRegister",
           "*Illegal*Icodec::GenericTraceRegister"};
    for (const SystemRegister &candidate : registersOf(kind))
        if (candidate.entry == entry)
            return candidate.name;
    return unknown[static_cast<unsigned>(kind)];
}

void nameSystemRegister(const CodecContext &context, GenericInstruction &record)
{
    const std::uint32_t fields = static_cast<std::uint32_t>(record.immediate);
    const std::uint32_t op0 = fields >> 19 & 3, crn = fields >> 12 & 15;
    const std::uint32_t encoding
        = op0 << 16 | (fields >> 16 & 7) << 12 | crn << 8 | (fields >> 8 & 15) << 4 | (fields >> 5 & 7);
    constexpr std::uint32_t priorityMask = 0x30460; // ICC_PMR_EL1: its CRn is that of special registers, but it is a system register
    const bool isRead = record.operation;
    for (const auto &move : moves) {
        const bool isSpecial = crn == 4 && encoding != priorityMask;
        if (op0 == 2 ? move.kind == Special : move.kind != (isSpecial ? Special : System))
            continue;
        const SystemRegister *found = findSystemRegister(context, move.kind, encoding, isRead);
        if (!found)
            continue;
        record.category = isRead ? move.read : move.write;
        record.operation = 0;
        record.registers = record.rt() << (isRead ? 0 : 8);
        record.immediate = found->entry;
        if (found->entry == flags) {
            record.flagsAccess = isRead ? 0x0f : 0xf0;
            record.qualifiers = isRead ? record.qualifiers : (record.qualifiers & ~0x60) | 0x20;
        }
        return;
    }
}

Result unnameSystemRegister(const CodecContext &context, GenericInstruction &record)
{
    constexpr Result cantRead = 0x30000052, cantWrite = 0x30000053;
    const auto *move = std::find_if(std::begin(moves), std::end(moves), [&](const auto &row) {
        return row.read == record.category || row.write == record.category;
    });
    if (move == std::end(moves))
        return 0;
    const bool isRead = record.category == move->read;
    const std::uint32_t encoding = record.immediate & encodingMask;
    if (!findSystemRegister(context, move->kind, encoding, isRead))
        return !findSystemRegister(context, move->kind, encoding, !isRead) ? move->unknown : isRead ? cantRead : cantWrite;
    if (!isRead && record.immediate == flags)
        record.qualifiers &= ~0x60;
    record.registers = (isRead ? record.rd() : record.rn()) << 20;
    record.category = MoveSystemReg;
    record.operation = isRead;
    record.immediate = (encoding >> 16 & 3) << 19 | (encoding >> 12 & 7) << 16 | (encoding >> 8 & 15) << 12
                       | (encoding >> 4 & 15) << 8 | (encoding & 7) << 5;
    return 0;
}

} // namespace Icodec
