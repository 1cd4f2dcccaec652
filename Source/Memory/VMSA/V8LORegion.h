#pragma once

#include "Framework/SerializationInterface.h"

#include <cstdint>
#include <vector>

class LateRegisters;
struct CoreMemoryConfiguration;

// The registers of the limited-ordering regions. All accesses of the model are in order, so the regions change nothing.
class V8LORegion : public cp::Serializable {
public:
    // The number of LORC_EL1 among registers whose writes take effect late: only then do the other registers show the selected descriptor.
    static constexpr unsigned selection = 0;
    V8LORegion(const CoreMemoryConfiguration &configuration, std::uint32_t physicalAddressBits, LateRegisters &lateRegisters);

    void reset();
    // If a checkpoint has another number of descriptors, only those are restored that there are on both sides.
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // Enables the regions and selects the descriptor that the other registers show.
    std::uint64_t getLORC() const { return control; }
    void setLORC(std::uint64_t value);
    std::uint64_t getLORSA() const { return selected().start; }
    void setLORSA(std::uint64_t value);
    std::uint64_t getLOREA() const { return selected().end; }
    void setLOREA(std::uint64_t value);
    std::uint64_t getLORN() const { return selected().number; }
    void setLORN(std::uint64_t value);

private:
    struct Descriptor {
        std::uint64_t start = 0, end = 0, number = 0;
    };
    // One that doesn't exist reads 0.
    Descriptor selected() const { return index < descriptors.size() ? descriptors[index] : Descriptor{}; }
    void write(std::uint64_t Descriptor::*field, std::uint64_t value);

    const std::uint64_t addressMask, numberMask, controlMask;
    LateRegisters &lateRegisters;
    std::vector<Descriptor> descriptors;
    std::uint64_t control = 0;
    std::uint64_t index = 0;
};
