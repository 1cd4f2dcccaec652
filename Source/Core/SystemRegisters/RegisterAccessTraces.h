#pragma once

#include "Core/SystemRegisters/Cp15Register.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "Framework/EventSource.h"

class CoreFeatures;

// Reports the accesses that instructions make to system registers.
class RegisterAccessTraces {
public:
    RegisterAccessTraces();

    // On the oldest cores, the sources for writes of debug registers lack the outcome.
    void publish(kq::ComponentTrace &registry, const CoreFeatures &features);
    // Registers are traced by number. Once somebody asks for the names, the function is called to give each number its own.
    using NameRegister = std::function<void(std::uint32_t key, const std::string &name)>;
    void setRegisterNames(const std::function<void(const NameRegister &)> &nameAll);

    // What all sources report of an access besides the register.
    struct Access {
        AccessOutcome outcome;
        bool nonSecureBank;
        std::uint8_t securityState; // as SECURITY_STATE names it
        std::uint8_t coreNumber;
    };

    // Which AArch64 registers are reported by the name of the register that an access reaches, not of the one that the instruction names.
    enum PhysicalNames : std::uint32_t { NoRegister, ExceptionReturnRegisters, AllRegisters };
    PhysicalNames physicalNames = NoRegister;

    kq::EventSourceBase cp14Read, cp14Write, cp15Read, cp15Write, cp15Read64, cp15Write64, sysregRead64, sysregWrite64;

    // The sources for an encoding of MRC and MCR
    kq::EventSourceBase &reads(const Cp15Encoding &encoding) { return encoding.coprocessor == 14 ? cp14Read : cp15Read; }
    kq::EventSourceBase &writes(const Cp15Encoding &encoding) { return encoding.coprocessor == 14 ? cp14Write : cp15Write; }

    // now: the register's value after the write. key: the encoding in the instruction. physical: that of the register that it reaches.
    void fireRead(Cp15Encoding encoding, std::uint32_t value, const std::string &name, const Access &access);
    void fireWrite(Cp15Encoding encoding, std::uint32_t value, std::uint32_t now, const std::string &name, const Access &access);
    void fireRead(Cp15Encoding64 encoding, std::uint64_t value, const std::string &name, const Access &access);
    void fireWrite(Cp15Encoding64 encoding, std::uint64_t value, std::uint64_t now, const std::string &name, const Access &access);
    void fireRead(std::uint32_t key, std::uint32_t physical, std::uint64_t value, const Access &access);
    void fireWrite(std::uint32_t key, std::uint32_t physical, std::uint64_t value, std::uint64_t now, const Access &access);

private:
    static bool isTold(const Cp15Encoding &encoding, const Access &access);
    const std::string &nameFor(const Cp15Encoding &encoding, const std::string &name) const;
    std::uint32_t numberOf(std::uint32_t key, std::uint32_t physical) const;

    bool isOldDebug = false, isDebugOfVersion7 = false; // these have other names for missing registers
};
