#pragma once

#include "Core/State/CoreState.h"
#include "Features/Products.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"

#include <cstdint>
#include <deque>

class Cluster;
class VMSA;

// Inputs by which platforms have cores meet errors: "ext_abt", and "imprec_abt" of some 32-bit products. The value is a fault status
// as DFSR has it, with bit 31 as IFSR, or with bit 30 as an ESR; 0 is none. An asynchronous error waits while software masks it,
// any other comes in place of the next instruction. "ext_abt_addr" says where errors are met from then on.
class ErrorInputs final : public ClusterUnit {
public:
    // Of a 32-bit product, or 0
    ErrorInputs(Cluster &cluster, Products product);

    void serialize(cp::SerializationInterface &serializer) override;

private:
    struct Input final : CoreState::AsyncCallback {
        const ErrorInputs *owner = nullptr;
        CoreState *state = nullptr; // null where there is no core
        VMSA *memory = nullptr;
        kq::ValuePort port;
        std::uint32_t status = 0; // what waits for the next instruction
        std::uint64_t address = 0;

        void onStatus(std::uint32_t newStatus);
        void run() override;
    };
    std::deque<Input> inputs;
    kq::ValuePort shortAddress;
    kq::ValuePort64 longAddress;
    std::uint64_t address = 0;

    void onShortAddress(std::uint32_t value) { address = value; }
    void onLongAddress(std::uint64_t value) { address = value; }
};
