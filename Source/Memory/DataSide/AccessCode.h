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

// An access by translated code whose address and values stay in the registers that they are in.
struct AccessInPlace {
    // The address is this register, not rcx or rdx, plus a distance in bytes.
    HostRegister base;
    std::int32_t distance = 0;
    std::optional<std::uint32_t> literal{}; // ... or this constant, for aligned loads of at most 8 bytes in AArch32 code
    // One element of up to 8 bytes, or two of 4 or 8 ...
    std::array<HostRegister, 2> values{x64::rcx, x64::rax};
    std::uint32_t count = 1;
    std::uint32_t signExtension = 0; // a load extends signed values to so many bytes
    // ... or up to 16 bytes in a vector register, whose rest a load clears.
    std::optional<HostVector> vector{};
    // ... or any number of elements: the function emits the code that moves them to or from memory, and may use rcx. It is called again for
    // each other place that they can be in, such as the buffer; for a load in AArch32 only once.
    std::function<void(CodeGen &, HostMemory first)> move{};
    // A buffer for accesses of several elements, or of 16 bytes, in case they need a stub. A vector register to be stored has its value
    // there already.
    std::byte *buffer = nullptr;
    // Accesses to neighbouring addresses: the First leaves its host address in r11 and its offset in the page, counted from the page's end,
    // in r9. For the Same page, the others need no more than that. If they turn out to be in another page, they load a base from the core
    // state.
    enum class Page : std::uint8_t { Own, First, Same } page = Page::Own;
    std::int32_t behindFirst = 0, bytesOfFirst = 0; // distance from the First one's address, and the First one's size
    bool isBaseKept = false; // all use the same register as their base: r11 then has the distance from guest to host addresses instead
    bool isPageWritten = false; // one of them is a store
    std::optional<HostMemory> baseInState{};
    bool isPageKept = false; // a later access needs r9 and r11
};

// Writes the loads and stores of translated code, for the compiler. The emit operations write code that performs the access when the
// translation runs: the guest address is in r12, the value in rcx (zero-extended after a load). After a failed access, whose fault has been
// recorded, the code jumps to the abort label. rax, r8, r9, r11, rdx and xmm0 to xmm5 are lost; the other registers are kept. The attribute
// word holds qx::AccessFlags. The code is only right while the core is in the state that it has now.
class AccessCode {
public:
    virtual ~AccessCode() = default;

    // Called before each translation. Code that is rarely executed goes to outOfLine, if that isn't null.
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

    // Whether emitInPlace can be used at present.
    virtual bool accessesInPlace() const { return false; }
    virtual bool keepsPages(std::uint32_t /*attributes*/) const { return false; } // see AccessInPlace::Page
    virtual void emitInPlace(bool /*isRead*/, std::uint32_t /*size*/, const AccessInPlace &, CodeGen &, CGLabel & /*abort*/,
                             std::uint32_t /*attributes*/) {}

    // --- For instructions that clear memory or maintain caches. Where the guest's memory is the host's, translated code does their work
    // itself.
    //
    // Writes code that finds the host address of the byte at r12, which is then rdx + r12. The code jumps to the label if the instruction
    // hasn't noted this page yet. Returns where the instruction notes its page; null if it can never access pages directly.
    virtual const DirectRun *emitFindHostMemory(bool /*isRead*/, CodeGen &, CGLabel & /*elsewhere*/) { return nullptr; }
    // For the code after that label, when the instruction has accessed the page in the usual way: notes the page. Calls a C++ function.
    virtual void emitRememberHostMemory(bool /*isRead*/, const DirectRun &, CodeGen &) {}
    // The same for the allocation tag of the 16 bytes at r12, whose host address is then in rdx.
    virtual const DirectRun *emitFindTag(bool /*isRead*/, CodeGen &, CGLabel & /*elsewhere*/) { return nullptr; }
    virtual void emitRememberTag(bool /*isRead*/, const DirectRun &, CodeGen &) {}
    // Goes before code that clears a block of so many bytes around r12. Where the core's own stores end its reservation, this does so, too.
    virtual void emitNoteCleared(std::uint32_t /*bytes*/, CodeGen &) {}

    // --- For code that is adapted to what an instruction has accessed before. The instruction's address is set before its accesses are
    // emitted.
    std::uint64_t instruction = 0;
    bool isRepeated = false; // the instruction is in a loop that may be translated again in that way
    bool followsLoadExclusive = false; // a load-exclusive came before, whose reservation the core's own stores may end
    // Host memory in which an access can begin less than *length bytes after the first address. The length can change at any time.
    struct Window {
        const std::uint64_t *length, *begin; // "begin" points to the first address
        std::uint64_t first, distance;       // the first address, and the distance from there to the host address
    };
    // The window around what the instruction has accessed; nothing if that is a short run, or accesses need further checks.
    virtual std::optional<Window> findWindow(std::uint64_t /*instruction*/, bool /*isRead*/, std::uint32_t /*bytes*/) { return {}; }
    // The address of the core's reservation, or -1 without one. Null if the core's own stores don't end it.
    virtual const std::uint64_t *reservationThatStoresEnd() { return nullptr; }

    virtual void emitAlignmentFault(CodeGen &, CGLabel &abort, MisalignedAccess) = 0;
    virtual void emitClearExclusive(CodeGen &) = 0;
};
