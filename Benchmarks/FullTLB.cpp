// What TLB maintenance and first uses of pages cost while processes have 60,000 other pages in use.

#include "Memory/VMSA/SharedKernel.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/VMSATLB.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

using Request = TLBInvalidateRequest;
using enum TranslationRegime;

constexpr std::uint64_t kernel = 0xFFFF800008000000, program = 0x400000;
constexpr unsigned page = 12, contiguousPages = 16, block = 21;
constexpr std::int32_t newProcess = 99;

struct FullTLB {
    VMSATLB tlb{1 << 16, VMSATLB::Stage1};

    FullTLB()
    {
        constexpr std::uint64_t pages = 60'000;
        for (std::uint64_t number = 0; number < pages; ++number)
            use(program + (number << page), page, number < pages / 2 ? 1 : 2 + static_cast<std::int32_t>(number % 20));
    }
    void use(std::uint64_t address, unsigned sizeLog2, std::int32_t asid, TranslationRegime regime = El1NonSecure, std::uint32_t vmid = 1)
    {
        auto *const entry = new TLBEntry(address, sizeLog2, address & 0xFFFFFFFF, PhysicalSpace::NonSecure, regime);
        entry->asid = asid;
        entry->vmid = vmid;
        tlb.insert(*entry);
    }
};

// A page is used for the first time beside a small one. Then its process ends.
void firstUse(benchmark::State &state, unsigned sizeLog2)
{
    FullTLB full;
    for ([[maybe_unused]] auto _ : state) {
        full.use(kernel, page, newProcess);
        full.use(kernel + (std::uint64_t{1} << sizeLog2), sizeLog2, newProcess);
        full.tlb.invalidate({.regime = El1NonSecure, .byAsid = true, .asid = newProcess, .byVmid = true, .vmid = 1});
    }
}

// Software uses a page, and then invalidates it.
void invalidation(benchmark::State &state, const Request &request)
{
    FullTLB full;
    for ([[maybe_unused]] auto _ : state) {
        full.use(request.first, page, newProcess, request.regime, request.vmid);
        full.tlb.invalidate(request);
    }
}

// A process gets its turn for the first time. It may use the translations of a kernel whose pages aren't global, once their descriptors have
// been compared.
void newUser(benchmark::State &state)
{
    constexpr vmsa::SharedKernel::Registers registers{El1NonSecure, 0, 0x1000, 0, 0, 0};
    const std::vector<std::uint64_t> descriptors(50'000);
    VMSATLB tlb(1 << 16, VMSATLB::Stage1);
    vmsa::SharedKernel shared(tlb);
    shared.enter(registers, 1);
    for (std::uint64_t number = 0; number < descriptors.size(); ++number) {
        auto *const entry = new TLBEntry(kernel + (number << page), page, number << page, PhysicalSpace::NonSecure, El1NonSecure);
        shared.add(*entry, {vmsa::WalkStep(reinterpret_cast<const std::uint8_t *>(&descriptors[number]))});
        tlb.insert(*entry);
    }
    for ([[maybe_unused]] auto _ : state) {
        shared.asidInvalidated(newProcess);
        shared.enter(registers, newProcess);
        shared.enter(registers, 1);
    }
    tlb.invalidateAll(); // entries refer to what they are shared by
}

constexpr Request ofPage{.regime = El1NonSecure, .match = Request::InputAddress, .first = program, .last = program, .byVmid = true, .vmid = 1};
constexpr Request ofProcess(Request request)
{
    request.byAsid = true;
    request.asid = newProcess;
    return request;
}
constexpr Request ofGigabyte(Request request)
{
    request.last += (1 << 30) - 1;
    return request;
}

} // namespace

BENCHMARK_CAPTURE(firstUse, page, page);
BENCHMARK_CAPTURE(firstUse, contiguousPages, contiguousPages);
BENCHMARK_CAPTURE(firstUse, block, block);
BENCHMARK(newUser);
BENCHMARK_CAPTURE(invalidation, otherWorld, Request{.regime = El1Secure, .byVmid = true});
BENCHMARK_CAPTURE(invalidation, otherGuest, Request{.regime = El1NonSecure, .byVmid = true, .vmid = 2});
BENCHMARK_CAPTURE(invalidation, sixteenthGuest, Request{.regime = El1NonSecure, .byVmid = true, .vmid = 17}); // shares lists with the first
BENCHMARK_CAPTURE(invalidation, process, ofProcess({.regime = El1NonSecure, .byVmid = true, .vmid = 1}));
BENCHMARK_CAPTURE(invalidation, pageOfProcess, ofProcess(ofPage));
BENCHMARK_CAPTURE(invalidation, gigabyteOfProcess, ofProcess(ofGigabyte(ofPage)));
BENCHMARK_CAPTURE(invalidation, pageOfAllProcesses, ofPage);
BENCHMARK_CAPTURE(invalidation, memory, Request{.regime = El1NonSecure, .match = Request::OutputAddress, .first = program, .last = program + 0xFFF});
