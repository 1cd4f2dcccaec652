// Tests the filter by which some clusters send accesses to a range of addresses to a bus for devices.

#include "Models/Pravo32/AddressFilter.h"

#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"

using qx::Tx_Result;

TEST(AddressFilter, SendsDeviceAccessesInItsWindowToTheirOwnBus)
{
    using Attributes = qx::MemoryAttributes;
    constexpr std::uint32_t normal = Attributes::Modifiable, nonSecure = Attributes::NonSecure;
    kq::Component cluster("cluster", nullptr);
    qx::Bus mainBus;
    qx::CommonRAM memory("memory", nullptr, 0x400000), devices("devices", nullptr, 0x400000);
    const kq::ParameterMap parameters{{"CFGADDRFILTENNS", "1"}, {"CFGADDRFILTSTARTNS", "0x100000"}, {"CFGADDRFILTENDNS", "0x200000"},
                                      {"CFGADDRFILTENS", "0"},  {"CFGADDRFILTSTARTS", "0"},         {"CFGADDRFILTENDS", "0"}};
    AddressFilter filter(cluster, parameters, mainBus);
    kq::connectPorts(mainBus, memory.findPort("qxbus_s"));
    kq::connectPorts(cluster.findPort("peripheral_m"), devices.findPort("qxbus_s"));
    qx::TestMaster master(filter.getInput());
    for (const std::uint64_t address : {0x0FFFFC, 0x100000, 0x2FFFFC, 0x300000}) {
        *reinterpret_cast<std::uint32_t *>(memory.memoryControl.getWriteStorage(address, nullptr)) = 1;
        *reinterpret_cast<std::uint32_t *>(devices.memoryControl.getWriteStorage(address, nullptr)) = 2;
    }
    filter.reset();

    const struct {
        const char *rule;
        std::uint32_t attributes;
        std::uint64_t address;
        Tx_Result result;
        std::uint32_t value;
        bool ignoresNormalMemory = false;
    } cases[] = {
        {"below the window", nonSecure, 0x0FFFFC, Tx_Result::Ok, 1},
        {"its first word", nonSecure, 0x100000, Tx_Result::Ok, 2},
        {"the end names a whole megabyte", nonSecure, 0x2FFFFC, Tx_Result::Ok, 2},
        {"above it", nonSecure, 0x300000, Tx_Result::Ok, 1},
        {"the Secure window is closed", 0, 0x100000, Tx_Result::Ok, 1},
        {"normal memory is refused", nonSecure | normal, 0x100000, Tx_Result::SlaveError, 0},
        {"... or reads zero", nonSecure | normal, 0x100000, Tx_Result::Ok, 0, true},
        {"... but for instructions", nonSecure | normal | Attributes::Instruction, 0x100000, Tx_Result::SlaveError, 0, true},
    };
    for (const auto &[rule, attributes, address, result, value, ignoresNormalMemory] : cases) {
        filter.ignoresNormalMemory = ignoresNormalMemory;
        master.attributes.attributes = attributes;
        std::uint32_t read = 0;
        EXPECT_EQ(master.access<qx::AccessRead>(address, &read, 2), result) << rule;
        EXPECT_EQ(read, value) << rule;
    }

    filter.setWindow(1, {});
    master.attributes.attributes = nonSecure;
    EXPECT_EQ(master.read32(0x100000), 1u) << "software closes the window";
}
