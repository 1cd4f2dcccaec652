#pragma once

#include "Core/State/Coprocessors.h"
#include "Host/Machine.h"

// A coprocessor of the platform. It adds up the words that the core sends it. LDC sends two words from memory, and CDP sets the sum to 1.
struct AddingCoprocessor : Coprocessor {
    AddingCoprocessor(host::Machine &machine, std::uint32_t number)
    {
        context = &sum;
        operate.perform = [](void *sum, std::uint32_t) { return set(sum, 1); };
        write.perform = [](void *sum, std::uint32_t, std::uint64_t value) { return set(sum, *static_cast<std::uint32_t *>(sum) + static_cast<std::uint32_t>(value)); };
        read.perform = [](void *sum, std::uint32_t, std::uint32_t *value) { return set(value, *static_cast<std::uint32_t *>(sum)); };
        load.perform = [](void *sum, std::uint32_t, std::uint64_t word, std::uint32_t phase) {
            if (phase != Nothing)
                set(sum, *static_cast<std::uint32_t *>(sum) + static_cast<std::uint32_t>(word));
            return phase == First ? +More : +Done;
        };
        kq::connectPorts(bus, machine.getModel().findPort("coproc_bus"));
        bus.addCoprocessor(this, number);
    }

    CoprocessorBus bus;
    std::uint32_t sum = 0;

private:
    static std::uint32_t set(void *place, std::uint32_t value)
    {
        *static_cast<std::uint32_t *>(place) = value;
        return Done;
    }
};
