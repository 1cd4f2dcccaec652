#pragma once

#include "Core/SystemRegisters/Cp15Register.h"
#include "Core/SystemRegisters/RegisterAccessTraces.h"
#include "Core/SystemRegisters/SystemRegister.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class CGLabel;
class CodeGen;
class CoreStateRuvel;
struct HostRegister;

// The registers of coprocessors 15 and 14, through which AArch32 reaches the system registers of a core. An encoding that
// no register table has defined is UNDEFINED.
class Cp15Registers {
public:
    Cp15Registers();
    virtual ~Cp15Registers();

    using Register32 = std::shared_ptr<SystemRegister<std::uint32_t>>;
    using Register64 = std::shared_ptr<SystemRegister<std::uint64_t>>;

    // A later definition replaces an earlier one.
    void addRegister32(const std::string &name, Cp15Encoding encoding, Register32 reg);
    void addRegister64(const std::string &name, Cp15Encoding64 encoding, Register64 reg);

    // Puts a register in the place of an existing one, which it returns, so that the new one can call it.
    Register32 replaceRegister32(Cp15Encoding encoding, Register32 reg) { return replace(registers32, encoding, std::move(reg)); }
    Register64 replaceRegister64(Cp15Encoding64 encoding, Register64 reg) { return replace(registers64, encoding, std::move(reg)); }

    // For cores that lack registers that the tables define for all.
    void removeRegister32(Cp15Encoding encoding) { registers32.places[encoding.index()] = 0; }
    void removeRegister64(Cp15Encoding64 encoding) { registers64.places[encoding.index()] = 0; }

    // Sets the registers that answer for IMPLEMENTATION DEFINED encodings without one of their own: those that HCR.TIDCP traps, and CRn 15,
    // which can be null.
    void setImplementationDefined32(Register32 trapped, Register32 c15);

    // Null when there is no such register.
    SystemRegister<std::uint32_t> *findRegister32(Cp15Encoding encoding) const;
    SystemRegister<std::uint64_t> *findRegister64(Cp15Encoding64 encoding) const;

    // Visits all registers of 32 or of 64 bits, in the order of their encodings: void(SystemRegister<Value> &, its encoding).
    template <class Value, class Visit>
    void forEachAArch32Register(Visit visit) const
    {
        const auto visitAll = [&]<class Encoding>(const Table<Value> &table, Encoding) {
            for (unsigned index = 0; index < table.places.size(); ++index)
                if (const std::uint16_t place = table.places[index])
                    visit(*table.registers[place - 1], Encoding::fromIndex(index));
        };
        if constexpr (sizeof(Value) == 4)
            visitAll(registers32, Cp15Encoding{});
        else
            visitAll(registers64, Cp15Encoding64{});
    }
    // The bank that accesses reach now.
    std::uint32_t currentBank() const;
    // Grows with each register that is added.
    std::size_t countAArch32Registers() const { return registers32.registers.size() + registers64.registers.size(); }

    // --- The instructions, with their opcodes. Unless the outcome is Allowed, a read gives no valid value.
    AccessOutcome readCP15(std::uint32_t mrc, std::uint32_t &value);
    AccessOutcome writeCP15(std::uint32_t mcr, std::uint32_t value);
    // Generates a read of a register that only keeps bits. The code jumps to the label if a rule may object, or a tool watches such reads.
    // False for other registers, without any code.
    bool emitQuietReadCP15(CodeGen &, HostRegister to, std::uint32_t mrc, CGLabel &ask) const;
    AccessOutcome checkWriteCP15(std::uint32_t mcr); // the outcome that a write would have; only for coprocessor 14, which HSTR doesn't trap
    AccessOutcome readCP15_64(std::uint32_t mrrc, std::uint64_t &value);
    // The quicker way to read counts (see RuvelSystemRegister). False if only the function above can answer.
    std::uint32_t readCountCP15(std::uint32_t mrrc, std::uint64_t &value);
    bool isCountCP15(std::uint32_t mrrc) const;
    AccessOutcome writeCP15_64(std::uint32_t mcrr, std::uint64_t value);

    // A number for each encoding, which stays the same when the register behind it is replaced. Encodings of AArch64 have their keys.
    static constexpr std::uint32_t firstPlace32 = SysRegEncoding::count, firstPlace64 = firstPlace32 + Cp15Encoding::count;
    static constexpr std::uint32_t placeOf(const Cp15Encoding &encoding) { return firstPlace32 + encoding.index(); }
    static constexpr std::uint32_t placeOf(const Cp15Encoding64 &encoding) { return firstPlace64 + encoding.index(); }

    // An access that an instruction has made, for debuggers who watch registers.
    struct ObservedAccess {
        std::uint32_t place;
        std::uint32_t bank;
        bool isWrite;
        std::uint64_t before, value; // a read changes nothing
    };
    class AccessObserver {
    public:
        using Receiver = std::function<void(const ObservedAccess &)>;

        void set(Receiver newReceiver) // null while nobody watches
        {
            isActive = newReceiver != nullptr;
            receiver = std::move(newReceiver);
        }
        explicit operator bool() const { return isActive; }
        void operator()(const ObservedAccess &access) const { receiver(access); }

        std::uint8_t isActive = 0; // for translated code

    private:
        Receiver receiver;
    };
    // shared, because the debugger's side may outlive the registers
    const std::shared_ptr<AccessObserver> accessObserver = std::make_shared<AccessObserver>();

    // For cores whose traces don't call registers by their names. Null if they do. Encodings of MRRC and MCRR have "pairs" in place of CRn.
    std::function<const char *(const Cp15Encoding &)> findTracedName;
    static constexpr unsigned pairs = 16;

    // Inputs of the core that forbid Secure software to change some registers.
    bool cp15sDisable = false;
    bool cp15sDisable2 = false;

protected:
    void attachCore(CoreStateRuvel *state) { core = state; }

    bool hasSecureBank() const;
    RegisterAccessTraces::Access describe(AccessOutcome outcome, bool nonSecureBank) const;

    RegisterAccessTraces traces;
    std::uint8_t areCp15ReadsTraced = 0;

private:
    template <class Value>
    struct Table {
        std::vector<std::uint16_t> places; // for each encoding, the place of its register in the list, counted from 1; 0 without one
        std::vector<std::shared_ptr<SystemRegister<Value>>> registers;
    };

    template <class Value, class Encoding>
    static void add(Table<Value> &table, const std::string &name, Encoding encoding, std::shared_ptr<SystemRegister<Value>> reg);
    template <class Value, class Encoding>
    static std::shared_ptr<SystemRegister<Value>> replace(Table<Value> &table, const Encoding &encoding, std::shared_ptr<SystemRegister<Value>> reg)
    {
        std::shared_ptr<SystemRegister<Value>> &place = table.registers[table.places[encoding.index()] - 1];
        reg->setName(place->getName());
        reg->view = place->view;
        return std::exchange(place, std::move(reg));
    }
    template <class Value, class Encoding>
    static SystemRegister<Value> *find(const Table<Value> &table, const Encoding &encoding);
    // The exception level whose rights an access has.
    unsigned accessLevel() const;
    template <class Value>
    AccessOutcome check(SystemRegister<Value> *reg, bool isRead) const;
    // Whether HSTR traps the access. That comes before the register's own rules, unless these refuse EL0.
    bool isTrapped(unsigned primary, AccessOutcome outcome) const;
    template <class Value, class Encoding>
    AccessOutcome read(const Encoding &encoding, kq::EventSourceBase &source, Value &value);
    template <class Value, class Encoding>
    AccessOutcome write(const Encoding &encoding, kq::EventSourceBase &source, Value value);

    template <class Value, class Encoding>
    std::string tracedName(const SystemRegister<Value> *reg, const Encoding &encoding) const;

    SystemRegister<std::uint32_t> *registerFor(const Cp15Encoding &encoding) const;
    SystemRegister<std::uint64_t> *registerFor(const Cp15Encoding64 &encoding) const { return find(registers64, encoding); }

    CoreStateRuvel *core = nullptr;
    Register32 implementationDefined, implementationDefinedC15;
    Table<std::uint32_t> registers32;
    Table<std::uint64_t> registers64;
};
