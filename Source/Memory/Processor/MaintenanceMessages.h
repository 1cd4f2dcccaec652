#pragma once

#include "Bus/DVM.h"
#include "Cache/LineStore.h"
#include "Memory/VMSA/TLBInvalidateData.h"

// Maintenance that a cluster sends to others through DVM nodes. Devices that keep translations or code can receive it, too.
namespace DVM {

struct TlbInvalidate final : Message {
    explicit TlbInvalidate(const TLBInvalidateData &data) : data(data) {}
    std::string text() const override;

    const TLBInvalidateData &data;
};

struct InstructionInvalidate final : Message {
    explicit InstructionInvalidate(const cache::SpaceAddress *line) : line(line) {}
    std::string text() const override;

    const cache::SpaceAddress *const line; // null for all lines
};

}
