// Reads the call-frame information of an image (".debug_frame").

#include "Loader/DebugInfo/DWARFCallFrameInfoDB.h"

#include "Loader/DebugInfo/DwarfReader.h"

#include <cstdio>
#include <map>

void DWARFCallFrameInfoDB::LoadDWARF(std::span<const std::uint8_t> section, bool bigEndian, unsigned addressSize)
{
    constexpr std::uint32_t isCIE = 0xffffffff;
    cies.clear();
    fdes.clear();

    std::map<std::uint32_t, std::uint32_t> cieAt; // index in cies, by offset in the section
    DwarfReader reader(section, bigEndian);
    while (reader.left() >= 8) {
        const auto offset = static_cast<std::uint32_t>(reader.position());
        const std::uint32_t length = reader.ReadU32();
        if (length > reader.left())
            break;
        DwarfReader entry(reader.ReadBlock(length), bigEndian);
        const std::uint32_t id = entry.ReadU32();
        const auto rest = [&] {
            const auto bytes = entry.ReadBlock(entry.left());
            return std::vector<std::uint8_t>(bytes.begin(), bytes.end());
        };

        if (id != isCIE) {
            if (entry.left() < 2 * addressSize)
                break;
            FDEEntry fde;
            fde.initialLocation = entry.ReadUnsigned(addressSize);
            fde.lastAddress = fde.initialLocation + entry.ReadUnsigned(addressSize) - 1;
            fde.cieIndex = id; // still an offset; replaced by the index at the end
            fde.instructions = rest();
            fdes.push_back(std::move(fde));
            continue;
        }
        CIEEntry cie;
        cie.version = entry.ReadU8();
        cie.augmentation = entry.ReadCString();
        cie.codeAlignmentFactor = static_cast<std::uint32_t>(entry.ReadULEB128());
        cie.dataAlignmentFactor = static_cast<std::int32_t>(entry.ReadSLEB128());
        if (entry.left() == 0)
            break;
        cie.returnAddressRegister = entry.ReadU8();
        cie.initialInstructions = rest();
        cieAt[offset] = static_cast<std::uint32_t>(cies.size());
        cies.push_back(std::move(cie));
    }

    for (std::size_t i = 0; i < fdes.size(); ++i) {
        const auto found = cieAt.find(fdes[i].cieIndex);
        if (found == cieAt.end())
            std::fprintf(stderr,
                         "DWARFCallFrameInfoDB::LoadDWARF: FDE entry %d is pointing to invalid address 0x%08X\n",
                         static_cast<int>(i), fdes[i].cieIndex);
        fdes[i].cieIndex = found == cieAt.end() ? 0 : found->second;
    }
    if (fdes.empty())
        std::fprintf(stderr, "DWARFCallFrameInfoDB::LoadDWARF: FDE list is empty, no useful call frame info available\n");
    if (cies.empty()) {
        std::fprintf(stderr, "DWARFCallFrameInfoDB::LoadDWARF: CIE list is empty, no useful call frame info available\n");
        fdes.clear();
    }
}
