#include "Platform/Fiber.h"

#include "Platform/Memory.h"

#include <cstdint>
#include <cxxabi.h>
#include <new>
#include <utility>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

#ifndef __x86_64__
#error "a fiber switch is written for x86-64 only"
#endif

// quorinSwitchStack(void **saved, void *next): pushes the registers that functions have to preserve, saves the stack pointer, and
// continues on the other stack.
asm(R"(
    .text
    .type quorinSwitchStack, @function
quorinSwitchStack:
    pushq %rbp
    pushq %rbx
    pushq %r12
    pushq %r13
    pushq %r14
    pushq %r15
    subq $8, %rsp
    stmxcsr (%rsp)
    fnstcw 4(%rsp)
    movq %rsp, (%rdi)
    movq %rsi, %rsp
    ldmxcsr (%rsp)
    fldcw 4(%rsp)
    addq $8, %rsp
    popq %r15
    popq %r14
    popq %r13
    popq %r12
    popq %rbx
    popq %rbp
    ret
    .size quorinSwitchStack, .-quorinSwitchStack

    .type quorinFiberEntry, @function
quorinFiberEntry:
    movq %r12, %rdi
    callq *%r13
    ud2
    .size quorinFiberEntry, .-quorinFiberEntry
)");

extern "C" {
void quorinSwitchStack(void **saved, void *next) __attribute__((visibility("hidden")));
void quorinFiberEntry() __attribute__((visibility("hidden")));
}

namespace platform {

namespace {

// What quorinSwitchStack pops from a stack, from the lowest address on.
struct SavedFrame {
    std::uint32_t mxcsr;
    std::uint32_t x87Control;
    std::uint64_t r15, r14, r13, r12, rbx, rbp;
    std::uint64_t returnAddress;
    std::uint64_t end; // return address 0 marks the outermost frame
};

} // namespace

Fiber::Fiber(std::size_t wanted, std::function<void()> body_)
    : body(std::move(body_))
{
    const std::size_t page = pageSize();
    stackSize = (wanted + page - 1) / page * page + page;
    stack = static_cast<char *>(allocatePages(stackSize, Access::ReadWrite));
    if (!stack)
        throw std::bad_alloc();
    protectPages(stack, page, Access::None);

    // The frame leaves the stack 16-byte aligned at the call in quorinFiberEntry.
    auto *frame = reinterpret_cast<SavedFrame *>(stack + stackSize - sizeof(SavedFrame) - 8);
    *frame = {};
    frame->mxcsr = 0x1f80;
    frame->x87Control = 0x37f;
    frame->r12 = reinterpret_cast<std::uint64_t>(this);
    frame->r13 = reinterpret_cast<std::uint64_t>(&Fiber::start);
    frame->returnAddress = reinterpret_cast<std::uint64_t>(&quorinFiberEntry);
    own = frame;
}

Fiber::~Fiber()
{
#ifdef __SANITIZE_ADDRESS__
    __asan_unpoison_memory_region(stack, stackSize); // functions that never returned have left parts poisoned, and others will use the memory
#endif
    releasePages(stack, stackSize);
}

// An exception that ends the function is kept for resume(), which throws it on the stack of the caller.
void Fiber::start(Fiber *fiber) noexcept
{
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(nullptr, &fiber->resumerStack, &fiber->resumerStackSize);
#endif
    try {
        fiber->body();
    } catch (...) {
        fiber->failure = std::current_exception();
    }
    fiber->done = true;
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(nullptr, fiber->resumerStack, fiber->resumerStackSize);
#endif
    quorinSwitchStack(&fiber->own, fiber->resumer);
}

void Fiber::resume()
{
    Exceptions &ofHostThread = *reinterpret_cast<Exceptions *>(abi::__cxa_get_globals());
    std::swap(ofHostThread, exceptions);
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(&resumerFakeStack, stack, stackSize);
#endif
    quorinSwitchStack(&resumer, own);
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(resumerFakeStack, nullptr, nullptr);
#endif
    std::swap(ofHostThread, exceptions);
    if (failure)
        std::rethrow_exception(std::exchange(failure, nullptr));
}

void Fiber::suspend()
{
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(&ownFakeStack, resumerStack, resumerStackSize);
#endif
    quorinSwitchStack(&own, resumer);
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(ownFakeStack, &resumerStack, &resumerStackSize);
#endif
}

} // namespace platform
