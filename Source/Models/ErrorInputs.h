#pragma once

#include "Core/State/CoreState.h"
#include "Features/Products.h"
#include "Framework/ValuePort.h"
#include "Models/ClusterUnit.h"

#include <cstdint>
#include <deque>

class Cluster;
class VMSA;

// Inputs by which platforms inject bus errors into cores: "ext_abt", and "imprec_abt" of some 32-bit products. The value is a fault status
// in the format of DFSR, of IFSR if bit 31 is set, or of an ESR if bit 30 is set; 0 means no error. An asynchronous error is pending while
// software masks it. Any other is taken in place of the next instruction. "ext_abt_addr" sets the fault address of later errors.
class ErrorInputs final : public ClusterUnit {
public:
    // The product is 0 unless it is a 32-bit one.
    ErrorInputs(Cluster &cluster, Products product);

    void serialize(cp::SerializationInterface &serializer) override;

private:
    struct Input final : CoreState::AsyncCallback {
        const ErrorInputs *owner = nullptr;
        CoreState *state = nullptr; // null where there is no core
        VMSA *memory = nullptr;
        kq::ValuePort port;
        std::uint32_t status = 0; // the synchronous error that the next instruction meets; 0: none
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
