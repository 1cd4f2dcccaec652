#pragma once

#include "Bus/BusSlave.h"
#include "Debug/External/ClassicMonitorBlock.h"
#include "Debug/External/ClassicRegisterBlock.h"
#include "Debug/External/DebugRomTable.h"
#include "Features/Products.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class Cluster;

// How debuggers reach the cores of a cluster of 32-bit products: by signals for all of them, and through a window on their debug
// units, which begins with a table of these.
class DebugPorts {
public:
    DebugPorts(Cluster &cluster, Products model);
    // Whether the product has any of these ports
    static bool existOn(Products model);

    void serialize(cp::SerializationInterface &serializer);

    std::uint32_t triggerValue = 0; // what reads of trace units and cross triggers give, which aren't modelled

private:
    using Input = V8DebugBackend::Input;
    static constexpr std::uint32_t maxCores = 4, inputKinds = 6;

    struct Unit {
        std::unique_ptr<ClassicRegisterBlock> registers;
        std::unique_ptr<ClassicMonitorBlock> monitors; // null on products whose monitors debuggers can't reach
        const CoreStateRuvel *core = nullptr;
        bool isHalted = false;
    };
    struct Place {
        DebugWindow *window = nullptr;
        qx::Tx_Result withoutWindow = qx::Tx_Result::Ok;
        bool isOfTriggers = false;
    };
    Place placeOf(std::uint64_t address, bool isRead) const;
    DebugWindow *windowOf(std::uint32_t core, bool isOfMonitors) const;

    void onInput(std::uint32_t kind, kq::Signal::State level);
    void onReset(std::uint32_t core, kq::Signal::State level);
    void onResetOfAll(kq::Signal::State level);
    void onHalted(std::uint32_t core, kq::Signal::State level);
    void onOutside(kq::Signal::State level);
    void onSoftware(kq::Signal::State level);
    template <class Transaction>
    qx::Tx_Result access(const Transaction &transaction, bool isDebugger); // isDebugger: the simulation's, not one behind "paddrdbg31"
    qx::Tx_Result read(qx::ReadTransaction transaction) { return access(transaction, false); }
    qx::Tx_Result debugRead(qx::ReadTransaction transaction) { return access(transaction, true); }
    qx::Tx_Result write(qx::WriteTransaction transaction) { return access(transaction, false); }
    qx::Tx_Result debugWrite(qx::WriteTransaction transaction) { return access(transaction, true); }

    const Products model;
    std::vector<Unit> units;
    DebugRomTable table;
    qx::BusSlave slave; // behind "dev_debug_s"
    qx::Device device;
    std::array<kq::Signal, inputKinds> inputs;
    std::array<kq::Signal, maxCores> resets, halted;
    kq::Signal resetOfAll, anyHalted;   // "presetdbg", "dbgack"
    kq::Signal outside, software;       // "paddrdbg31", "dbgswenable"
    bool isFromOutside = false, isOpenToSoftware = true;
};
