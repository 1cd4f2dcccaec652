#pragma once

#include "HostCode/HostOperands.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>

class CGLabel;
class CodeGen;
class CoreState;
struct DirectRun;

// Which page tables an access goes through, and how its alignment faults are reported.
enum class DataAccessKind : std::uint32_t { Normal, Unprivileged, Exclusive };

// An access whose address and values stay in the registers where translated code has them anyway.
struct AccessInPlace {
    // The address is this register, not rcx nor rdx, and so many bytes more.
    HostRegister base;
    std::int32_t distance = 0;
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
    // Accesses side by side: the first one leaves in r11 where it was in the host, and in r9 where in its page. Those in the same page
    // need no more than that, and only load a base from the core state if they turn out to be in another one.
    enum class Page : std::uint8_t { Own, First, Same } page = Page::Own;
    std::int32_t behindFirst = 0;
    std::optional<HostMemory> baseInState{};
    bool isPageKept = false; // some access behind this one counts on r9 and r11
};

// How translated code reaches data memory. The emit operations write code that performs the access when the translation
// runs: the guest address is in r12, the value in rcx (zero-extended after a load). After a failed access, whose fault has
// been recorded, the code jumps to the abort label. rax, r8 to r11, rdx and xmm0 to xmm5 are lost; the other registers are kept.
// The attribute word holds qx::AccessFlags.
class MemoryAccessInterface {
public:
    virtual ~MemoryAccessInterface() = default;

    // Before anything is emitted.
    virtual void attachCoreState(CoreState *coreState) = 0;
    virtual CoreState *getCoreState() const = 0;

    // --- The state of the core that accesses depend on. Code is written for the state at that time.
    virtual void setBigEndianData(bool on) = 0;
    // strict: every unaligned access faults.
    virtual void setAlignmentControls(bool strict) = 0;
    // While most memory is Device memory, where unaligned accesses fault, code looks at the alignment itself.
    virtual void setDeviceMemory(bool /*mostly*/) {}
    // Addresses keep all 64 bits, else the low 32.
    virtual void setAddress64(bool on) = 0;
    // The translation context, which has page tables of its own: 0 to 15.
    virtual void selectContext(std::uint32_t index) = 0;

    // Where rarely taken ways of the accesses that are written from now on go; null where there is no such place.
    virtual void setOutOfLine(CodeGen *) {}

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
    virtual bool keepsPages(bool /*isRead*/, std::uint32_t /*attributes*/) const { return false; } // see AccessInPlace::Page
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

    // --- For code that is written when an instruction has been executed before. The address of the one whose accesses follow is
    // told first.
    std::uint64_t instruction = 0;
    bool isRepeated = false; // by a loop that might be written so
    // Host memory where an access can begin less than "length" behind the first address: that can change at any time.
    struct Window {
        const std::uint64_t *length, *begin; // the latter has the first address, too
        std::uint64_t first, distance;       // ... and that to the place in the host
    };
    // Around what such an instruction has accessed; nothing if that is a short run, or not enough to look at.
    virtual std::optional<Window> findWindow(std::uint64_t /*instruction*/, bool /*isRead*/, std::uint32_t /*bytes*/) { return {}; }
    // The core's reservation, if its own stores may end it; -1: there is none.
    virtual const std::uint64_t *reservationThatStoresEnd() { return nullptr; }

    // --- Alignment. The checks fault unless the address is a multiple of the size (of 4 for 8 bytes).
    virtual void emitLoadAlignmentCheck(std::uint32_t size, CodeGen &, CGLabel &abort) = 0;
    virtual void emitStoreAlignmentCheck(std::uint32_t size, CodeGen &, CGLabel &abort) = 0;
    // Fault codes: the DataAccessKind, plus 4 for a write, or 8 for an access that reads and writes.
    virtual void emitAlignmentFault(CodeGen &, CGLabel &abort, std::uint32_t faultCode) = 0;

    // Never fails.
    virtual void emitClearExclusive(CodeGen &) = 0;
};

// Accesses at run time, for instructions that aren't translated into one. Each returns 1 after success, 0 after a fault,
// which has been recorded, and 2 after a store-exclusive that wasn't performed.
class MemoryAccessSlowInterface {
public:
    virtual ~MemoryAccessSlowInterface() = default;

    virtual std::uint32_t read64(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t read32(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t read16(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t read8(std::uint64_t address, void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t readElements(std::uint64_t address, void *data, std::uint32_t size, std::uint32_t count,
                                       DataAccessKind, std::uint32_t attributes, bool copyOnFault) = 0;

    virtual std::uint32_t write64(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t write32(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t write16(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t write8(std::uint64_t address, const void *data, std::uint32_t attributes) = 0;
    virtual std::uint32_t writeElements(std::uint64_t address, const void *data, std::uint32_t size, std::uint32_t count,
                                        DataAccessKind, std::uint32_t attributes) = 0;

    // A normal access of all bytes at once, as they lie in memory. It isn't made, and they return false, unless host memory has them
    // all in one page.
    virtual bool readDirectly(std::uint64_t address, void *data, std::uint32_t size) = 0;
    virtual bool writeDirectly(std::uint64_t address, const void *data, std::uint32_t size) = 0;

    // Where elements of this size are accessed: cores from before version 7 may ignore the lowest bits of an address.
    virtual std::uint64_t withoutIgnoredBits(std::uint64_t address, std::uint32_t size) const = 0;

    // Where the page of an address lies in host memory, for accesses that nobody has to see; null where there is none.
    virtual std::uint8_t *getHostPage(std::uint64_t address, bool isRead) = 0;

    // The allocation tags of count times 16 bytes, one byte each. Stores need an aligned address; without values they have
    // their faults alone.
    virtual std::uint32_t readTags(std::uint64_t address, std::uint8_t *tags, std::uint32_t count) = 0;
    virtual std::uint32_t writeTags(std::uint64_t address, const std::uint8_t *tags, std::uint32_t count, std::uint32_t flags) = 0;

    // DC ZVA
    virtual std::uint32_t zeroBlock(std::uint64_t address) = 0;
    virtual void clearExclusive() = 0;
};
