/*
 * Compares what products say about themselves with a table, and checks that system registers are
 * closed to lower exception levels. Both tests make a machine of each product in
 * Identification.inc and ask the register table of its core directly, without running a program.
 * The first one uses the values of the table, the second only its model names.
 */
#include "Core/Component/Core.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Host/Machine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>

namespace {

// The order is that of the columns in Identification.inc: values[i] belongs to registers[i]. A new
// register needs a new column in each row, as a missing value would count as 0.
constexpr SysRegEncoding registers[] = {{3, 0, 0, 4, 0}, {3, 0, 0, 4, 1}, {3, 0, 0, 5, 0}, {3, 0, 0, 6, 0},
                                        {3, 0, 0, 6, 1}, {3, 0, 0, 7, 0}, {3, 0, 0, 7, 1}, {3, 0, 0, 7, 2}};

constexpr struct {
    const char *model;
    std::array<std::uint64_t, std::size(registers)> values;
} products[] = {
#include "Catalogue/Identification.inc"
};

}

// Kernels read these registers to choose the features that they use.
TEST(Products, SayWhichFeaturesTheyHave)
{
    for (const auto &[model, values] : products) {
        host::Machine machine(model, {});
        for (std::size_t i = 0; i < values.size(); ++i) {
            // Set anew for each register, so that a read that stores nothing can't pass with the
            // value of the one before.
            std::uint64_t value = 0;
            machine.getCore().getSystemRegisters().readRuvelRegister(registers[i].key(), value);
            EXPECT_EQ(value, values[i]) << model << ": S3_0_C0_C" << registers[i].crm << '_' << registers[i].op2;
        }
    }
}

// The encoding of each register of the architecture names the lowest exception level that may access it.
TEST(Products, KeepRegistersFromLowerLevels)
{
    // The index is op1: with op1 4 the lowest level is 2, so EL0 and EL1 must be refused, while
    // op1 3 allows EL0 and leaves nothing to check. The rule doesn't bind registers with CRn 11 or
    // 15, which products define themselves.
    constexpr unsigned lowestLevels[] = {1, 1, 1, 0, 2, 2, 3, 1}, implementationDefined[] = {11, 15};
    for (const auto &[model, values] : products) {
        host::Machine machine(model, {});
        SysCoproc &table = machine.getCore().getSystemRegisters();
        unsigned found = 0;
        for (std::uint32_t key = SysRegEncoding{3, 0, 0, 0, 0}.key(); key <= SysRegEncoding{3, 7, 15, 15, 7}.key(); ++key) {
            const SysRegEncoding reg = SysRegEncoding::fromKey(key);
            if (std::ranges::find(implementationDefined, reg.crn) != std::end(implementationDefined))
                continue;
            // Counts the registers that EL3 can read. Without this, a table that refuses
            // everything would pass.
            found += table.checkSystemRegisterAccess(key, true, true, 3) == AccessOutcome::Allowed;
            for (unsigned level = 0; level < lowestLevels[reg.op1]; ++level)
                for (const bool isRead : {false, true})
                    EXPECT_NE(table.checkSystemRegisterAccess(key, isRead, true, level), AccessOutcome::Allowed)
                        << model << ": S3_" << reg.op1 << "_C" << reg.crn << "_C" << reg.crm << '_' << reg.op2 << " at EL" << level;
        }
        EXPECT_GT(found, 150u) << model;
    }
}
