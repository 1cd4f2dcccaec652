#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

// Registers at offsets on a bus: each unit has a table of rows, and one frame that answers accesses of all widths by them.
//
//     constexpr qx::FrameRow<Unit> rows[] = {
//         {0x000, "CTLR", get<&Unit::control>, set<&Unit::writeControl>, {.writable = 0x37}},
//         {0x008, "IIDR", constant<0x43B>, nullptr},
//         {0x100, "ISENABLER#", get<&Unit::readEnabled>, set<&Unit::enable>, {.count = 32, .merging = Merging::Zero}},
//     };
namespace qx {

// Who accesses a register, and which one of a family.
struct RegisterAccess {
    unsigned index = 0;          // the register's number in its name
    unsigned bytes = 0;          // how many bytes of the register are accessed
    std::uint32_t requester = 0; // the master's number
    std::uint8_t security = 0;   // the security state, numbered as the unit likes
    bool isPrivileged = true;
    bool isDebugger = false; // reads have no side effects; writes set the value, even where those of software clear bits
    std::uint64_t bits = ~std::uint64_t{0}; // the bits of the register that are accessed
};

// What a unit gets from a write. Bits that aren't writable keep their value.
enum class Merging : std::uint8_t {
    Keep,      // the register's value with the written bytes in it
    Zero,      // the written bytes, zeros elsewhere: for registers where writing ones starts something
    ClearOnes, // the register's value, in which written ones clear bits; from debuggers as for Keep
    Refuse,    // as for Keep, but the bus refuses writes that are narrower than the register
};

template <class Unit>
struct FrameRow {
    std::uint32_t offset;
    const char *name; // a # in it stands for the register's number
    std::uint64_t (*read)(Unit &unit, const RegisterAccess &access); // null: can only be written
    void (*write)(Unit &unit, std::uint64_t value, const RegisterAccess &access); // null: can only be read

    // What differs from a single register of 32 bits
    struct Shape {
        std::uint16_t count = 1, first = 0; // registers of the family, and the number of the first
        std::uint8_t bytes = 4;
        std::uint8_t stride = 0;  // bytes from one register to the next, if there are gaps between them
        std::uint16_t banked = 0; // so many of them, from the first on, exist once for each requester or security state
        Merging merging = Merging::Keep;
        std::uint64_t writable = ~std::uint64_t{0};
        bool (*exists)(const Unit &unit, unsigned number) = nullptr; // null: always
        // Whether an access is permitted. If not, reads give zero and writes are ignored. Null: always.
        bool (*isOpen)(const Unit &unit, const RegisterAccess &access) = nullptr;
        const char *description = ""; // for debuggers; # as in the name
    } shape = {};
};

// Registers that debuggers show as one group
template <class Unit>
struct FrameGroup {
    const char *name;
    std::span<const FrameRow<Unit>> rows;
};

// --- How rows name members of their unit, or of a part of it, which unit.part<Part>(access) then finds

template <class>
struct MemberOf;
template <class Owner_, class Type>
struct MemberOf<Type Owner_::*> {
    using Owner = Owner_;
};

template <auto member>
auto &ownerOf(auto &unit, const RegisterAccess &access)
{
    using Owner = typename MemberOf<decltype(member)>::Owner;
    if constexpr (std::is_base_of_v<Owner, std::remove_cvref_t<decltype(unit)>>)
        return unit;
    else
        return unit.template part<Owner>(access);
}

// Reads a field, the element of an array that has the register's number, or a function, which may take the access or the register's number.
template <auto member>
inline constexpr auto get = [](auto &unit, const RegisterAccess &access) -> std::uint64_t {
    auto &owner = ownerOf<member>(unit, access);
    if constexpr (requires { (owner.*member)(access); })
        return (owner.*member)(access);
    else if constexpr (requires { (owner.*member)(access.index); })
        return (owner.*member)(access.index);
    else if constexpr (requires { (owner.*member)(); })
        return (owner.*member)();
    else if constexpr (requires { (owner.*member)[access.index]; })
        return (owner.*member)[access.index];
    else
        return owner.*member;
};

template <auto member>
inline constexpr auto set = [](auto &unit, std::uint64_t value, const RegisterAccess &access) {
    const auto store = [value](auto &field) { field = static_cast<std::remove_reference_t<decltype(field)>>(value); };
    auto &owner = ownerOf<member>(unit, access);
    if constexpr (requires { (owner.*member)(value, access); })
        (owner.*member)(value, access);
    else if constexpr (requires { (owner.*member)(value, access.index); })
        (owner.*member)(value, access.index);
    else if constexpr (requires { (owner.*member)(value); })
        (owner.*member)(value);
    else if constexpr (requires { (owner.*member)[access.index]; })
        store((owner.*member)[access.index]);
    else
        store(owner.*member);
};

template <std::uint64_t value>
inline constexpr auto constant = [](auto &, const RegisterAccess &) -> std::uint64_t { return value; };

// --- What others learn about a frame

struct FrameRegister {
    std::uint32_t offset;
    unsigned bytes, number;
    const char *namePattern, *descriptionPattern;
    bool canRead, canWrite, isBanked;

    std::string name() const { return withNumber(namePattern); }
    std::string description() const { return withNumber(descriptionPattern); }

private:
    std::string withNumber(std::string text) const;
};

enum class FrameRefusal : std::uint8_t { None, NoRegister, WriteOnly, ReadOnly, NotOpen, TooNarrow };

// An access to one register, or to a place without one. An access to several registers makes an event for each.
struct FrameEvent {
    std::uint32_t offset; // of the first byte
    unsigned bytes;       // that belong to the register
    bool isWrite;
    FrameRefusal refusal;
    const FrameRegister *reg; // null where none is
    // The accessed bytes: what was read, or written
    std::uint64_t value;
    std::uint64_t given; // the write, widened to the register: its other bytes have their old value, or zeros
    // The whole register. A read only sets "after"; a write sets both, if the observer compares values.
    std::uint64_t before, after;
    const RegisterAccess &access;
};

// Follows all accesses to a frame, but for those of debuggers: for traces, status registers and error records.
class FrameObserver {
public:
    virtual ~FrameObserver() = default;
    virtual void onAccess(const FrameEvent &event) = 0;
    virtual bool comparesValues() const { return false; }
};

// --- The frame

template <class Unit>
class RegisterFrame {
public:
    // The rows aren't copied. Debuggers list the registers in their order.
    RegisterFrame(Unit &unit, std::vector<FrameGroup<Unit>> groups, FrameObserver *observer = nullptr)
        : unit(unit)
        , groups(std::move(groups))
        , observer(observer)
    {
        for (const FrameGroup<Unit> &group : this->groups)
            for (const FrameRow<Unit> &row : group.rows)
                sorted.push_back(&row);
        std::ranges::stable_sort(sorted, {}, &FrameRow<Unit>::offset);
    }
    RegisterFrame(Unit &unit, std::span<const FrameRow<Unit>> rows, FrameObserver *observer = nullptr)
        : RegisterFrame(unit, std::vector{FrameGroup<Unit>{"", rows}}, observer)
    {
    }

    // Accesses of up to 8 bytes, which can belong to several registers. False for more, and for writes that Merging::Refuse forbids.
    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const RegisterAccess &access)
    {
        value = 0;
        return forEachPart(offset, bytes, access, [&](const Part &part, FrameEvent &event) {
            readPart(part, event);
            value |= event.value << part.shift;
        });
    }

    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const RegisterAccess &access)
    {
        return forEachPart(offset, bytes, access, [&](const Part &part, FrameEvent &event) {
            event.isWrite = true;
            event.value = value >> part.shift & part.mask;
            event.given = event.value << part.firstByte * 8;
            writePart(part, event);
        });
    }

    // Visits the registers that this unit has, with the names of their groups.
    template <class Visit>
    void forEachRegister(Visit &&visit) const
    {
        for (const FrameGroup<Unit> &group : groups)
            for (const FrameRow<Unit> &row : group.rows)
                for (unsigned i = 0; i < row.shape.count; ++i)
                    if (exists(row, i))
                        visit(group.name, describe(row, i));
    }

private:
    // The bytes of an access that belong to one register
    struct Part {
        const FrameRow<Unit> *row = nullptr;
        unsigned place = 0;     // of the register in its family
        unsigned firstByte = 0; // in the register
        unsigned bytes = 0;
        unsigned shift = 0; // where these bytes begin in the accessed value, in bits
        std::uint64_t mask = 0;
    };

    static unsigned strideOf(const FrameRow<Unit> &row) { return row.shape.stride ? row.shape.stride : row.shape.bytes; }
    bool exists(const FrameRow<Unit> &row, unsigned place) const
    {
        return !row.shape.exists || row.shape.exists(unit, row.shape.first + place);
    }

    static FrameRegister describe(const FrameRow<Unit> &row, unsigned place)
    {
        return {row.offset + place * strideOf(row), row.shape.bytes, row.shape.first + place, row.name, row.shape.description,
                row.read != nullptr, row.write != nullptr, place < row.shape.banked};
    }

    // Searches backwards, since registers of two families can alternate, and rows of different models can have the same offset.
    Part find(std::uint32_t offset) const
    {
        const auto end = std::ranges::upper_bound(sorted, offset, {}, &FrameRow<Unit>::offset);
        for (auto row = end; row != sorted.begin();) {
            const FrameRow<Unit> &candidate = **--row;
            const unsigned distance = offset - candidate.offset, stride = strideOf(candidate);
            if (distance / stride < candidate.shape.count && distance % stride < candidate.shape.bytes
                && exists(candidate, distance / stride))
                return {.row = &candidate, .place = distance / stride, .firstByte = distance % stride,
                        .bytes = candidate.shape.bytes - distance % stride};
        }
        return {.firstByte = offset % 4, .bytes = 4 - offset % 4};
    }

    template <class Do>
    bool forEachPart(std::uint32_t offset, unsigned bytes, const RegisterAccess &access, Do &&act)
    {
        bool isAccepted = bytes <= 8;
        for (unsigned done = 0; done < bytes && isAccepted;) {
            Part part = find(offset + done);
            part.bytes = std::min(part.bytes, bytes - done);
            part.shift = done * 8;
            part.mask = ~std::uint64_t{0} >> (64 - part.bytes * 8);
            RegisterAccess own = access;
            FrameRegister reg{};
            if (part.row) {
                reg = describe(*part.row, part.place);
                own.index = reg.number;
                own.bits = part.mask << part.firstByte * 8;
                own.bytes = part.bytes;
            }
            FrameEvent event{offset + done, part.bytes, false, FrameRefusal::None, part.row ? &reg : nullptr, 0, 0, 0, 0, own};
            act(part, event);
            if (observer && !access.isDebugger)
                observer->onAccess(event);
            isAccepted = event.refusal != FrameRefusal::TooNarrow;
            done += part.bytes;
        }
        return isAccepted;
    }

    bool isOpen(const FrameRow<Unit> &row, const RegisterAccess &access) const { return !row.shape.isOpen || row.shape.isOpen(unit, access); }

    void readPart(const Part &part, FrameEvent &event)
    {
        event.refusal = !part.row                          ? FrameRefusal::NoRegister
                        : !part.row->read                  ? FrameRefusal::WriteOnly
                        : !isOpen(*part.row, event.access) ? FrameRefusal::NotOpen
                                                           : FrameRefusal::None;
        if (event.refusal == FrameRefusal::None)
            event.value = (event.after = part.row->read(unit, event.access)) >> part.firstByte * 8 & part.mask;
    }

    void writePart(const Part &part, FrameEvent &event)
    {
        event.refusal = !part.row                                                                        ? FrameRefusal::NoRegister
                        : !part.row->write                                                               ? FrameRefusal::ReadOnly
                        : !isOpen(*part.row, event.access)                                               ? FrameRefusal::NotOpen
                        : part.row->shape.merging == Merging::Refuse && part.bytes < part.row->shape.bytes ? FrameRefusal::TooNarrow
                                                                                                         : FrameRefusal::None;
        const bool isCompared = part.row && observer && !event.access.isDebugger && observer->comparesValues();
        if (isCompared)
            event.before = event.after = current(part, event.access);
        if (event.refusal != FrameRefusal::None)
            return;
        const std::uint64_t merged = merge(part, event);
        event.given |= merged & ~event.access.bits;
        part.row->write(unit, merged, event.access);
        if (isCompared)
            event.after = current(part, event.access);
    }

    // The register's value, read without side effects. Zero if it is closed even to debuggers: what it belongs to can be missing.
    std::uint64_t current(const Part &part, RegisterAccess access)
    {
        access.isDebugger = true;
        return part.row->read && isOpen(*part.row, access) ? part.row->read(unit, access) : 0;
    }

    std::uint64_t merge(const Part &part, const FrameEvent &event)
    {
        const auto &shape = part.row->shape;
        const std::uint64_t written = part.mask << part.firstByte * 8 & shape.writable;
        const std::uint64_t value = event.value << part.firstByte * 8 & written;
        const std::uint64_t whole = ~std::uint64_t{0} >> (64 - shape.bytes * 8);
        if (shape.merging == Merging::Zero || (written == whole && shape.merging != Merging::ClearOnes))
            return value;
        const std::uint64_t old = current(part, event.access);
        return shape.merging == Merging::ClearOnes && !event.access.isDebugger ? old & ~value : (old & ~written) | value;
    }

    Unit &unit;
    const std::vector<FrameGroup<Unit>> groups;
    std::vector<const FrameRow<Unit> *> sorted; // by offset
    FrameObserver *const observer;
};

}
