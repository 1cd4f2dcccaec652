/*
 * Gives one function the chance to settle writes that page protection has refused, and passes
 * other segmentation faults to the handler installed before. Returning from the signal handler
 * repeats the faulting instruction, which is how a write is tried again. Unclaimed writes are
 * counted for each thread.
 */
#include "Platform/WriteFault.h"

#include <csignal>
#include <cstdlib>
#include <dlfcn.h>
#include <ucontext.h>

namespace platform {

namespace {

bool (*writeFaultHandler)(std::uintptr_t address);
struct sigaction nextHandler;

// Reached without the dynamic linker's help, which a signal handler can't have.
__attribute__((tls_model("initial-exec"))) thread_local std::uintptr_t unknownAddress;
__attribute__((tls_model("initial-exec"))) thread_local unsigned tries;

bool isWrite(const void *context)
{
    // On x86, bit 1 of the page fault's error code is set for a write.
    return static_cast<const ucontext_t *>(context)->uc_mcontext.gregs[REG_ERR] & 2;
}

void onFault(int signal, siginfo_t *info, void *context)
{
    const auto address = reinterpret_cast<std::uintptr_t>(info->si_addr);
    if (info->si_code == SEGV_ACCERR && isWrite(context)) {
        if (writeFaultHandler(address)) {
            unknownAddress = 0;
            return;
        }
        // The count starts anew at 1 when the address changes. Faults 1 to 25 at one address
        // return and try again; the 26th goes on to the next handler.
        tries = address == unknownAddress ? tries + 1 : 1;
        unknownAddress = address;
        if (tries <= 25)
            return;
    }
    if (nextHandler.sa_flags & SA_SIGINFO)
        nextHandler.sa_sigaction(signal, info, context);
    else if (nextHandler.sa_handler != SIG_DFL && nextHandler.sa_handler != SIG_IGN)
        nextHandler.sa_handler(signal);
    else
        sigaction(signal, &nextHandler, nullptr); // the next try ends the process
}

} // namespace

void handleWriteFaults(bool (*handler)(std::uintptr_t address))
{
    // Set first, since onFault may run as soon as it is installed.
    writeFaultHandler = handler;
    // The handler must outlive whoever has loaded this library.
    Dl_info own;
    if (dladdr(reinterpret_cast<void *>(onFault), &own))
        dlopen(own.dli_fname, RTLD_NOW | RTLD_NOLOAD | RTLD_NODELETE);

    struct sigaction action = {};
    action.sa_sigaction = onFault;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    if (sigaction(SIGSEGV, &action, &nextHandler))
        std::abort();
}

} // namespace platform
