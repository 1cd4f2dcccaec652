#pragma once

#include <cstdint>
#include <span>
#include <string>

// Reads numbers and texts of a debug section, one after the other. Beyond its end, everything is 0.
class DwarfReader {
public:
    DwarfReader(std::span<const std::uint8_t> bytes, bool bigEndian)
        : bytes(bytes)
        , bigEndian(bigEndian)
    {
    }

    std::size_t position() const { return at; }
    std::size_t left() const { return bytes.size() - at; }
    // Both stop at the end of the section.
    void seek(std::uint64_t position) { at = position < bytes.size() ? position : bytes.size(); }
    void skip(std::uint64_t count) { at += count < left() ? count : left(); }

    // 1, 2, 4 or 8 bytes; any other size reads nothing.
    std::uint64_t ReadUnsigned(unsigned size);
    std::uint8_t ReadU8() { return static_cast<std::uint8_t>(ReadUnsigned(1)); }
    std::uint16_t ReadU16() { return static_cast<std::uint16_t>(ReadUnsigned(2)); }
    std::uint32_t ReadU32() { return static_cast<std::uint32_t>(ReadUnsigned(4)); }
    std::uint64_t ReadU64() { return ReadUnsigned(8); }
    std::uint64_t ReadULEB128();
    std::int64_t ReadSLEB128();
    std::string ReadCString();
    std::span<const std::uint8_t> ReadBlock(std::uint64_t size);

private:
    std::uint64_t readGroups(unsigned &bits, std::uint8_t &last);

    std::span<const std::uint8_t> bytes;
    std::size_t at = 0;
    bool bigEndian;
};
