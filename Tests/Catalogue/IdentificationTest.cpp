#include "Core/Component/Core.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Host/Machine.h"

#include <gtest/gtest.h>

#include <array>
#include <cstddef>
#include <cstdint>

namespace {

constexpr SysRegEncoding registers[] = {{3, 0, 0, 4, 0}, {3, 0, 0, 4, 1}, {3, 0, 0, 5, 0}, {3, 0, 0, 6, 0},
                                        {3, 0, 0, 6, 1}, {3, 0, 0, 7, 0}, {3, 0, 0, 7, 1}, {3, 0, 0, 7, 2}};

constexpr struct {
    const char *model;
    std::array<std::uint64_t, std::size(registers)> values;
} products[] = {
#include "Catalogue/Identification.inc"
};

}

// Kernels choose by these what they use.
TEST(Products, SayWhichFeaturesTheyHave)
{
    for (const auto &[model, values] : products) {
        host::Machine machine(model, {});
        for (std::size_t i = 0; i < values.size(); ++i) {
            std::uint64_t value = 0;
            machine.getCore().getSystemRegisters().readRuvelRegister(registers[i].key(), value);
            EXPECT_EQ(value, values[i]) << model << ": S3_0_C0_C" << registers[i].crm << '_' << registers[i].op2;
        }
    }
}
