#pragma once

#include "HostCode/HostOperands.h"
#include "Memory/DataSide/DataAccessKind.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>

class CGLabel;
class CodeGen;
struct DirectRun;

// An access whose address and values stay in the registers where translated code has them anyway.
struct AccessInPlace {
    // The address is this register, not rcx nor rdx, and so many bytes more.
    HostRegister base;
    std::int32_t distance = 0;
    std::optional<std::uint32_t> literal{}; // ... or this, where AArch32 code loads 8 bytes or less, aligned
    // One element of up to 8 bytes, or two of 4 or 8 ...
    std::array<HostRegister, 2> values{x64::rcx, x64::rax};
    std::uint32_t count = 1;
    std::uint32_t signExtension = 0; // a load makes them signed numbers of so many bytes
    // ... or up to 16 bytes in a vector register, whose rest a load clears.
    std::optional<HostVector> vector{};
    // ... or any number of elements, of which this moves each between its place in memory and wherever it is, with the help of
    // rcx. In AArch32 the code of a load is only written where the access is.
    std::function<void(CodeGen &, HostMemory first)> move{};
    // Memory for several elements, and for 16 bytes, which a store finds there too: not every access can do without.
    std::byte *buffer = nullptr;
    // Accesses side by side: the first one leaves in r11 where it was in the host, and in r9 where it begins in its page, counted from the page's
    // end. Those in the same page need no more than that, and only load a base from the core state if they turn out to be in another one.
    enum class Page : std::uint8_t { Own, First, Same } page = Page::Own;
    std::int32_t behindFirst = 0, bytesOfFirst = 0;
    bool isBaseKept = false; // in the same register for all of them: then r11 has the distance from guest addresses to those of the host
    bool isPageWritten = false; // by one of them
    std::optional<HostMemory> baseInState{};
    bool isPageKept = false; // some access behind this one counts on r9 and r11
};

// How translated code reaches data memory. The emit operations write code that performs the access when the translation
// runs: the guest address is in r12, the value in rcx (zero-extended after a load). After a failed access, whose fault has
// been recorded, the code jumps to the abort label. rax, r8, r9, r11, rdx and xmm0 to xmm5 are lost; the other registers are kept.
// The attribute word holds qx::AccessFlags. Code is written for the state of the core at that time.
class AccessCode {
public:
    virtual ~AccessCode() = default;

    // Before each translation. Rarely taken ways of its accesses go to the other place, if there is one.
    virtual void beginTranslation(CodeGen * /*outOfLine*/) {}

    // --- One element of 1, 2, 4 or 8 bytes
    virtual void emitLoad(std::uint32_t size, CodeGen &, CGLabel &abort, std::uint32_t attributes) = 0;
    virtual void emitStore(std::uint32_t size, CodeGen &, CGLabel &abort, std::uint32_t attributes) = 0;
    virtual void emitLoadUnprivileged(std::uint32_t size, CodeGen &, CGLabel &abort, std::uint32_t attributes) = 0;
    virtual void emitStoreUnprivileged(std::uint32_t size, CodeGen &, CGLabel &abort, std::uint32_t attributes) = 0;

    // --- Several elements, to or from host memory that rcx points to. With copyOnFault the elements before a failed one
    // have been read. An exclusive store leaves 1 in eax when it was performed and 2 when it wasn't.
    virtual void emitReadElements(std::uint32_t size, std::uint32_t count, DataAccessKind, CodeGen &, CGLabel &abort,
                                  std::uint32_t attributes, bool copyOnFault) = 0;
    virtual void emitWriteElements(std::uint32_t size, std::uint32_t count, DataAccessKind, CodeGen &, CGLabel &abort,
                                   std::uint32_t attributes) = 0;

    // The usual way of normal accesses, if there is one now.
    virtual bool accessesInPlace() const { return false; }
    virtual bool keepsPages(std::uint32_t /*attributes*/) const { return false; } // see AccessInPlace::Page
    virtual void emitInPlace(bool /*isRead*/, std::uint32_t /*size*/, const AccessInPlace &, CodeGen &, CGLabel & /*abort*/,
                             std::uint32_t /*attributes*/) {}

    // --- For instructions that do nothing to host memory, or something special. The code finds where the byte at r12 lies in the
    // host, which is then at rdx + r12. It goes to the label where the instruction may not do that, or hasn't remembered the page; null
    // when it never can.
    virtual const DirectRun *emitFindHostMemory(bool /*isRead*/, CodeGen &, CGLabel & /*elsewhere*/) { return nullptr; }
    // Behind the label, when the instruction has done its work on the page in the usual way. Calls the host.
    virtual void emitRememberHostMemory(bool /*isRead*/, const DirectRun &, CodeGen &) {}
    // The same for the allocation tag of the 16 bytes at r12. The host has it at rdx then.
    virtual const DirectRun *emitFindTag(bool /*isRead*/, CodeGen &, CGLabel & /*elsewhere*/) { return nullptr; }
    virtual void emitRememberTag(bool /*isRead*/, const DirectRun &, CodeGen &) {}
    // Before an instruction that clears a block of so many bytes around r12: that is a store of the core's own.
    virtual void emitNoteCleared(std::uint32_t /*bytes*/, CodeGen &) {}

    // --- For code that is written when an instruction has been executed before. The address of the one whose accesses follow is
    // told first.
    std::uint64_t instruction = 0;
    bool isRepeated = false; // by a loop that might be written so
    bool followsLoadExclusive = false; // whose reservation the core's own stores may end
    // Host memory where an access can begin less than "length" behind the first address: that can change at any time.
    struct Window {
        const std::uint64_t *length, *begin; // the latter has the first address, too
        std::uint64_t first, distance;       // ... and that to the place in the host
    };
    // Around what such an instruction has accessed; nothing if that is a short run, or not enough to look at.
    virtual std::optional<Window> findWindow(std::uint64_t /*instruction*/, bool /*isRead*/, std::uint32_t /*bytes*/) { return {}; }
    // The core's reservation, if its own stores may end it; -1: there is none.
    virtual const std::uint64_t *reservationThatStoresEnd() { return nullptr; }

    virtual void emitAlignmentFault(CodeGen &, CGLabel &abort, MisalignedAccess) = 0;
    virtual void emitClearExclusive(CodeGen &) = 0;
};
