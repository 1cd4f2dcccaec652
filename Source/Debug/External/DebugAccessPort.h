/*
 * Declares a component that is a bus master in the simulation and, by its private base, the
 * interface that a tool on the host uses. The tool's calls reach the private overrides through the
 * pointer that was put in the registry. Each access port pairs a bus with a generator of
 * transactions, and a runner lets the scheduler's thread enter the component.
 */
#pragma once

#include "Bus/Bus.h"
#include "Bus/TransactionGenerator.h"
#include "Debug/External/DebugAccessPortInterface.h"
#include "Framework/ClockSignal.h"
#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/Scheduler.h"
#include "Framework/SharedInterfaceRegistry.h"
#include "Framework/Signal.h"

#include <array>
#include <memory>
#include <string>

namespace kq {
class ParameterMap;
}

// Lets a debug tool on the host access the platform, as if it were connected to the device. Ports: "ap_qxbus_m0" and "ap_qxbus_m1" to the
// buses, "clock", and "paddrdbg31", which is set during accesses that claim to come from outside. The tool finds it as
// "DebugAccessPortInterface" in the registry "DebugAccessPortRegistry".
class DebugAccessPort final : public kq::ComponentWithSchedulerAccess, private DebugAccessPortInterface {
public:
    DebugAccessPort(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);
    ~DebugAccessPort() override;

private:
    static constexpr std::uint32_t accessPorts = 2;

    // The generator is made from the bus and is declared after it, so it is destroyed first.
    struct AccessPort {
        std::uint64_t romAddress = 0;
        bool hasRom = false, setsSignal = false;
        qx::Bus bus;
        std::unique_ptr<qx::TransactionGenerator> transactions;
    };

    // The tool's thread
    struct Runner final : kq::v1_scheduler::SchedulerRunnable {
        explicit Runner(DebugAccessPort &port) : port(port) {}
        void run() override { port.run(); }
        const char *getName() override { return port.name.c_str(); }

        DebugAccessPort &port;
    };

    // Called at init rather than by the constructor, which gives a tool the time between them to
    // find the interface and set its function.
    void init();
    void run();
    zorvane::CAInterface *ObtainInterface(const char *interfaceName, std::uint32_t revision, std::uint32_t *found) override;

    void setProcessFunction(Process newProcess, void *newArgument) override;
    std::uint32_t getNumAPs() const override { return accessPorts; }
    // The number is checked before it indexes the array, so an unknown port simply has no ROM.
    bool hasDebugRom(std::uint32_t number) const override { return number < accessPorts && ports[number].hasRom; }
    std::uint64_t getRomBaseAddress(std::uint32_t number) const override { return number < accessPorts ? ports[number].romAddress : ~std::uint64_t{0}; }
    bool read(std::uint32_t number, std::uint64_t address, std::uint32_t width, std::uint32_t count, void *buffer, const Attributes &attributes) override;
    bool write(std::uint32_t number, std::uint64_t address, std::uint32_t width, std::uint32_t count, const void *buffer, const Attributes &attributes) override;
    // Reads and writes differ only in the transfer they pass in. It can be called several times
    // for one access, so it must start over each time.
    template <class Transfer>
    bool access(std::uint32_t number, std::uint32_t width, std::uint32_t count, const Attributes &attributes, const Transfer &transfer);
    Event *createMatchCondition(std::uint32_t number, std::uint64_t address, std::uint32_t width, std::uint64_t value, std::uint64_t mask,
                                const Attributes &attributes) override;
    Event *createMatchAll(Event *const *events, std::size_t count) override;
    Event *createMatchAny(Event *const *events, std::size_t count) override;
    Event *createMatchAnyReadOnce(Event *const *events, std::size_t count) override;
    void wait(std::uint64_t ticks) override;
    bool waitForEvent(Event &event, std::uint64_t maxTicks) override;

    // The runner returns a pointer into this string as the thread's name, so the string must
    // outlive the thread.
    const std::string name;
    std::array<AccessPort, accessPorts> ports;
    kq::ClockSignal clock;
    kq::Signal fromOutside; // "paddrdbg31"
    kq::SharedInterfaceRegistry registry;
    // While this is null, the thread ends without calling anything.
    Process process = nullptr;
    void *argument = nullptr;
    Runner runner{*this};
    // Declared last, so that it is destroyed before the runner and the other members it uses.
    std::unique_ptr<kq::v1_scheduler::SchedulerThread> thread;
};
