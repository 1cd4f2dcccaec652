#include "Features/CoreMemoryConfiguration.h"
#include "Features/UnpredictablePolicy.h"
#include "Framework/Bits.h"
#include "Memory/VMSA/PageTableWalk.h"
#include "Memory/VMSA/TranslationRegisters.h"

namespace vmsa {

namespace {

class ShortDescriptorWalk {
public:
    ShortDescriptorWalk(TranslationRegisters &registers, PageTableAccess &tables, const WalkRequest &request)
        : registers(registers)
        , range(registers.selectRange(request.address))
        , tables(tables)
        , request(request)
    {
    }

    WalkResult run()
    {
        constexpr std::uint32_t pageTable = 1, sectionWithPxn = 3;
        result.level = 1;
        if (range.disabled)
            return fail(ABT_TRANS);
        const std::uint64_t firstEntry = range.tableBase + (request.address >> 20) * 4;
        std::uint32_t first;
        if (!read(firstEntry, first))
            return result;
        result.descriptors.first = first;
        if ((first & 3) == 0 || ((first & 3) == sectionWithPxn && !registers.configuration.hasLongDescriptors))
            return fail(ABT_TRANS);
        const bool isSupersection = (first & 3) != pageTable && hasBit(first, 18) && registers.configuration.supersections;
        result.domain = isSupersection ? 0 : first >> 5 & 15;
        if (isSupersection && !isRepeated(firstEntry, first))
            return fail(ABT_TLB_CONFLICT);
        if ((first & 3) != pageTable)
            return finishSection(first, isSupersection);

        result.level = 2;
        const std::uint64_t secondEntry = (first & ~0x3ffu) | (request.address >> 12 & 0xff) * 4;
        std::uint32_t second;
        if (!read(secondEntry, second))
            return result;
        result.descriptors.second = second;
        if ((second & 3) == 0)
            return fail(ABT_TRANS);
        constexpr std::uint32_t largePage = 1;
        if ((second & 3) == largePage && !isRepeated(secondEntry, second))
            return fail(ABT_TLB_CONFLICT);
        return registers.hasSubpages() ? finishQuarter(second) : finishPage(first, second);
    }

private:
    WalkResult fail(FaultStatus status)
    {
        result.fault = FaultInfo(status, 1, result.level);
        result.fault.isLongDescriptor = false;
        result.fault.domain = result.domain;
        return result;
    }

    bool read(std::uint64_t address, std::uint32_t &descriptor)
    {
        if (!read(address, descriptor, result.fault)) {
            result.fault.domain = result.domain;
            return false;
        }
        return true;
    }

    bool read(std::uint64_t address, std::uint32_t &descriptor, FaultInfo &fault)
    {
        const PhysicalSpace space = isNonSecure(request.regime) ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
        std::uint64_t contents = 0;
        if (!tables.readDescriptor({address, space}, request, range, result.level, contents, fault))
            return false;
        descriptor = static_cast<std::uint32_t>(contents);
        return true;
    }

    // The 16 entries of a supersection or large page have to be equal. False if they differ and the core's configuration makes that a
    // fault.
    bool isRepeated(std::uint64_t entry, std::uint32_t descriptor)
    {
        constexpr std::uint64_t size = 16 * sizeof descriptor;
        UnpredictablePolicy *const policy = registers.policy;
        bool differs = false;
        if (!policy || !registers.configuration.checkContiguousEntries)
            return true;
        for (std::uint64_t other = entry & -size; other <= (entry | (size - 1)); other += sizeof descriptor) {
            std::uint32_t contents = 0;
            FaultInfo fault;
            if (!read(other, contents, fault)) {
                policy->warnings.note(UnpredictableWarning::ContiguousBitCheckAbort, other);
                differs |= policy->contiguousBitCheckAbort(other, fault.status);
            } else if (contents != descriptor) {
                policy->warnings.note(UnpredictableWarning::ContiguousBitError, other, contents, entry, descriptor);
                differs |= policy->contiguousBitError(other, contents, entry, descriptor);
            }
        }
        return !differs;
    }

    WalkResult finish(unsigned sizeLog2, std::uint64_t base, bool ns)
    {
        // If SCTLR enables access flags, AP[0] is one. While it is clear, only debuggers can access the memory.
        result.notCacheable = registers.hasAccessFlags() && !hasBit(result.ap, 0);
        if (result.notCacheable && !request.noHardwareUpdate)
            return fail(ABT_ACCESS);
        const std::uint64_t offset = (std::uint64_t{1} << sizeLog2) - 1;
        result.sizeLog2 = sizeLog2;
        result.outputAddress = (base & ~offset) | (request.address & offset);
        result.space = ns || isNonSecure(request.regime) ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
        return result;
    }

    WalkResult finishSection(std::uint32_t descriptor, bool isSupersection)
    {
        result.ap = (descriptor >> 10 & 3) | hasBit(descriptor, 15) << 2;
        result.texcb = (descriptor >> 12 & 7) << 2 | (descriptor >> 2 & 3);
        result.shareability = hasBit(descriptor, 16);
        result.nonGlobal = hasBit(descriptor, 17);
        result.uxn = hasBit(descriptor, 4);
        result.pxn = hasBit(descriptor, 0);
        std::uint64_t base = descriptor;
        if (isSupersection)
            base = (descriptor & 0xff000000) | std::uint64_t{descriptor >> 20 & 15} << 32
                   | std::uint64_t{descriptor >> 5 & 15} << 36;
        return finish(isSupersection ? 24 : 20, base, hasBit(descriptor, 19));
    }

    WalkResult finishPage(std::uint32_t table, std::uint32_t descriptor)
    {
        const bool isLarge = (descriptor & 3) == 1;
        result.ap = (descriptor >> 4 & 3) | hasBit(descriptor, 9) << 2;
        result.texcb = (descriptor >> (isLarge ? 12 : 6) & 7) << 2 | (descriptor >> 2 & 3);
        result.shareability = hasBit(descriptor, 10);
        result.nonGlobal = hasBit(descriptor, 11);
        result.uxn = hasBit(descriptor, isLarge ? 15 : 0);
        result.pxn = hasBit(table, 2) && registers.configuration.hasLongDescriptors;
        return finish(isLarge ? 16 : 12, descriptor, hasBit(table, 3));
    }

    // A page in the format from before version 7, with permissions for each quarter. Extended small pages (type 3) have the same ones for
    // all, and a full memory type.
    WalkResult finishQuarter(std::uint32_t descriptor)
    {
        const bool isLarge = (descriptor & 3) == 1, isWhole = (descriptor & 3) == 3;
        const unsigned size = isLarge ? 16 : 12;
        const std::uint32_t offsets = (1u << size) - 1, permissions = isWhole ? (descriptor >> 4 & 3) * 0x55 : descriptor >> 4 & 0xFF;
        result.ap = permissions >> 2 * (request.address >> (size - 2) & 3) & 3;
        result.texcb = (isLarge ? descriptor >> 12 & 7 : isWhole ? descriptor >> 6 & 7 : 0) << 2 | (descriptor >> 2 & 3);
        const bool isUniform = permissions == (permissions & 3) * 0x55;
        return finish(isUniform ? size : size - 2, (descriptor & ~offsets) | (request.address & offsets), false);
    }

    TranslationRegisters &registers;
    WalkRangeParameters &range;
    PageTableAccess &tables;
    const WalkRequest &request;
    WalkResult result;
};

} // namespace

WalkResult walkShortDescriptors(TranslationRegisters &registers, PageTableAccess &tables, const WalkRequest &request)
{
    return ShortDescriptorWalk(registers, tables, request).run();
}

} // namespace vmsa
