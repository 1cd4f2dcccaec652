#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// Call-frame information that several functions share.
struct CIEEntry {
    std::uint8_t version = 0;
    std::string augmentation;
    std::uint32_t codeAlignmentFactor = 0;
    std::int32_t dataAlignmentFactor = 0;
    std::uint8_t returnAddressRegister = 0;
    std::vector<std::uint8_t> initialInstructions;
};

// Tells how to find the caller from any address of one function.
struct FDEEntry {
    std::uint64_t initialLocation = 0, lastAddress = 0;
    std::uint32_t cieIndex = 0;
    std::vector<std::uint8_t> instructions;
};

// The call-frame information of an image (".debug_frame"); its instructions are kept as they are.
class DWARFCallFrameInfoDB {
public:
    // Replaces the contents. Loading stops at a damaged entry.
    void LoadDWARF(std::span<const std::uint8_t> section, bool bigEndian, unsigned addressSize);

    const std::vector<CIEEntry> &GetCIEs() const { return cies; }
    const std::vector<FDEEntry> &GetFDEs() const { return fdes; }

private:
    std::vector<CIEEntry> cies;
    std::vector<FDEEntry> fdes;
};
