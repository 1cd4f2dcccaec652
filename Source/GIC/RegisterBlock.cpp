/*
 * Packs a frame's identification registers into one word, a byte for each.
 */
#include "GIC/RegisterBlock.h"

namespace GICv3 {

Identification::Identification(std::uint64_t product, unsigned part, unsigned architecture)
{
    constexpr std::uint64_t frameOf64K = 4ull << 36, revision = 0xF << 20, size = 0xFull << 36;
    bytes = product ? product : part | designer;
    // Revision and frame size are replaced even in a product's own bytes.
    bytes = (bytes & ~(revision | size)) | architecture << 20 | frameOf64K;
}

std::uint8_t Identification::readComponent(unsigned index)
{
    constexpr std::uint8_t bytes[] = {0x0D, 0xF0, 0x05, 0xB1};
    return bytes[index];
}

}
