#pragma once

#include <cstdint>

// The memory protection unit of an M-profile core: its registers, and what else of the core decides on accesses.
//
// A changed register may belong to an access that is under way, so changes wait for applyChanges().
class MemoryPMSAInterfaceM {
public:
    virtual std::uint32_t readMpuType() const = 0;
    virtual std::uint32_t readMpuCtrl() const = 0;
    virtual void writeMpuCtrl(std::uint32_t value) = 0;
    virtual std::uint32_t readMpuRnr() const = 0;
    virtual void writeMpuRnr(std::uint32_t value) = 0;
    virtual std::uint32_t readMpuRbar() const = 0;
    virtual void writeMpuRbar(std::uint32_t value) = 0;
    virtual std::uint32_t readMpuRasr() const = 0;
    virtual void writeMpuRasr(std::uint32_t value) = 0;

    // HardFault, NMI or code that masks faults runs: MPU_CTRL may switch the unit off for them.
    virtual void setNegativePriority(bool negative) = 0;
    // Every unaligned access faults.
    virtual void setAlignmentCheck(bool on) = 0;
    virtual void applyChanges() = 0;

    // A word of the vector table, which nothing protects. False when the bus refuses it.
    virtual bool readVector(std::uint32_t address, std::uint32_t &value) = 0;

protected:
    ~MemoryPMSAInterfaceM() = default;
};
