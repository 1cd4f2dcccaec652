#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/Scheduler.h"
#include "Guest/ReadOnlyMemory.h"

#include <cstdint>
#include <cstring>
#include <functional>
#include <vector>

namespace {

qx::BusSlave &slaveOf(host::Machine &machine);
template <qx::BusSlave host::Machine::*ram> struct OpenedSlave {
    friend qx::BusSlave &slaveOf(host::Machine &machine) { return machine.*ram; }
};
template struct OpenedSlave<&host::Machine::ram>;

// Slow memory: during each access to some pages of a machine's RAM, the rest of the platform runs. A read returns what memory holds at the
// end of the wait, or at its beginning (readsEarly). A write takes effect before the wait, or after it (writesLate). This object must outlive
// the machine, whose cores may be waiting in it at the end.
class WaitingMemory {
public:
    explicit WaitingMemory(std::uint64_t ticks = 0) : wait([this, ticks] { advance(ticks); }) {}
    // Makes the pages of these addresses slow.
    void serve(host::Machine &newMachine, const std::vector<std::uint64_t> &addresses)
    {
        machine = &newMachine;
        platform = kq::getSchedulerInterface(machine->getModel().getSimulationContext(), "memory", "memory");
        port.read.addBehaviour<&WaitingMemory::read>(this);
        port.write.addBehaviour<&WaitingMemory::write>(this);
        port.debugRead.addBehaviour<&WaitingMemory::look>(this);
        port.debugWrite.addBehaviour<&WaitingMemory::change>(this);
        kq::connectPorts(slaveOf(*machine).findPort("device"), port);
        for (const std::uint64_t address : addresses) {
            setAccess(address, qx::accessType::Write, qx::accessMode::Device);
            if (!isReadDirectly)
                setAccess(address, qx::accessType::Read, qx::accessMode::Device);
        }
    }
    // Has reads of a slow page come here from now on, or go directly to RAM.
    void setReadDirectly(std::uint64_t address, bool isDirect) { setAccess(address, qx::accessType::Read, isDirect ? qx::accessMode::Memory : qx::accessMode::Device); }
    void advance(std::uint64_t ticks) { platform->advance(ticks); }
    // Until a core has stored something other than 0 there, for at most 1000 steps. Counts them as it goes: the machine may end in one of them.
    void advanceUntilWritten(std::uint64_t address, unsigned &steps)
    {
        while (*ramOf(*machine).getReadStorage(address, nullptr) == 0 && ++steps < 1000)
            advance(100'000);
    }

    kq::SchedulerInterfaceForComponents *platform = nullptr;
    std::function<void()> wait;
    bool readsEarly = false, writesLate = false;
    bool isReadDirectly = false; // only writes are slow, and come here

private:
    void setAccess(std::uint64_t address, qx::accessType type, qx::accessMode mode)
    {
        const std::uint64_t page = address & ~0xFFFull;
        ramOf(*machine).setAccess(page, page + 0x1000, type, mode);
    }
    static bool isExclusive(const qx::MemoryAttributes &attributes) { return attributes.attributes & qx::MemoryAttributes::Exclusive; }
    qx::Tx_Result read(qx::ReadTransaction access)
    {
        if (isExclusive(*access.attributes))
            return qx::Tx_Result::ExclusiveAbort; // this memory has no exclusive monitor
        if (!readsEarly)
            wait();
        look(access);
        if (readsEarly)
            wait();
        return qx::Tx_Result::Ok;
    }
    qx::Tx_Result look(qx::ReadTransaction access)
    {
        std::memcpy(access.record->data, ramOf(*machine).getReadStorage(access.address, nullptr), access.record->beatSize());
        return qx::Tx_Result::Ok;
    }
    qx::Tx_Result write(qx::WriteTransaction access)
    {
        if (isExclusive(*access.attributes))
            return qx::Tx_Result::ExclusiveAbort;
        if (writesLate)
            wait();
        change(access);
        if (!writesLate)
            wait();
        return qx::Tx_Result::Ok;
    }
    qx::Tx_Result change(qx::WriteTransaction access)
    {
        std::memcpy(ramOf(*machine).getWriteStorage(access.address, nullptr), access.record->data, access.record->beatSize());
        return qx::Tx_Result::Ok;
    }

    host::Machine *machine = nullptr;
    qx::Device port;
};

}
