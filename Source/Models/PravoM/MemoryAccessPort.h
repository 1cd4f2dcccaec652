#pragma once

#include "Bus/BusSlave.h"
#include "Bus/TransactionGenerator.h"
#include "Framework/TraceSource.h"

#include <cstdint>
#include <string>

namespace cp {
class SerializationInterface;
}

// The port through which an external debugger accesses the memory that an M-profile core sees: it writes an address to one register, and
// reads or writes the memory there by another.
class MemoryAccessPort {
public:
    // The identification is what the port tells debuggers.
    MemoryAccessPort(const std::string &instanceName, kq::SimulationContext *context, std::uint32_t identification);

    kq::Port &registers() { return slave.findPort("qxbus_s"); }
    qx::Bus toMemory;

    trace_source_t<std::uint32_t> sizeWarning;
    void serialize(cp::SerializationInterface &serializer);

private:
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);

    // Reads or writes memory by the data register, in which bytes and halfwords lie in the lanes of their address.
    template <class Access>
    qx::Tx_Result transfer(std::uint32_t &value);
    // Makes a single access to memory.
    template <class Access>
    qx::Tx_Result accessMemory(std::uint32_t address, void *data, std::uint32_t log2Size);

    const std::uint32_t identification;
    qx::BusSlave slave;
    qx::Device device;
    qx::TransactionGenerator generator{toMemory};

    enum Increment : std::uint32_t { Off, Single, Packed };
    std::uint32_t address = 0, control; // TAR, CSW
};
