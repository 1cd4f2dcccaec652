#pragma once

#include "Debug/External/SoftwareLock.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace cp {
class SerializationInterface;
}
class CrossTriggers;

// The cross trigger unit of a core: events of the core are its inputs, which raise channels; channels raise its outputs, which halt the core,
// for example. All units of a matrix share the channels that their gates let through.
class CrossTriggerUnit final : public DebugWindow {
public:
    static constexpr unsigned maxTriggers = 32;

    struct Configuration {
        unsigned triggers = 8;          // number of inputs, and of outputs
        std::uint32_t acknowledged = 1; // outputs that stay asserted until software acknowledges them
        unsigned claimTags = 0;
        bool hasLock = false, hasDeviceControl = false;
        std::uint64_t peripheralId = 0;
        std::function<std::uint64_t()> affinity{}, authenticationStatus{};
        std::function<void()> delay{}; // if set, writes of software wait: this asks the core to call synchronize() when it synchronizes
        std::function<void(std::uint32_t offset, std::uint32_t value)> report{}; // tells trace tools of a register that has changed
    };
    CrossTriggerUnit(CrossTriggers &matrix, Configuration configuration);
    ~CrossTriggerUnit() override;

    // Leaves the unit's current matrix for this one.
    void join(CrossTriggers &newMatrix);
    const CrossTriggers &getMatrix() const { return *matrix; }

    void setInput(unsigned trigger, bool asserted);
    // Called when an output changes.
    std::function<void(unsigned trigger, bool asserted)> drive;
    void reset();
    void synchronize();
    void serialize(cp::SerializationInterface &serializer);

    bool read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const qx::RegisterAccess &access) override;
    bool write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const qx::RegisterAccess &access) override;
    void forEachRegister(const std::function<void(const qx::FrameRegister &reg)> &visit) const override
    {
        frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) { visit(reg); });
    }

    // --- For the table of registers
    using Access = qx::RegisterAccess;
    void setControl(std::uint64_t value);
    void acknowledge(std::uint64_t outputs);
    void raise(std::uint64_t channels);
    void drop(std::uint64_t channels);
    void pulse(std::uint64_t channels);
    void setInputChannels(std::uint64_t channels, unsigned trigger);
    void setOutputChannels(std::uint64_t channels, unsigned trigger);
    void setGate(std::uint64_t channels);
    template <class> // finds the lock, whose functions some registers use
    SoftwareLock &part(const Access &) { return lock; }
    std::uint64_t getClaimSet() const { return claimMask(); }
    void setClaimTags(std::uint64_t tags) { claimTags |= tags & claimMask(); }
    void clearClaimTags(std::uint64_t tags) { claimTags &= ~tags; }

    const Configuration configuration;
    // application: channels that software raises (CTIAPPSET); integration: CTIITCTRL
    std::uint32_t control = 0, application = 0, gate = 0, claimTags = 0, integration = 0, deviceControl = 0;
    std::uint32_t inputs = 0, outputs = 0, channelsIn = 0, channelsOut = 0;
    std::array<std::uint32_t, maxTriggers> inputChannels{}, outputChannels{};

private:
    friend class CrossTriggers;

    struct LateWrite {
        std::uint32_t offset;
        unsigned bytes;
        std::uint64_t value;
        Access access;
    };
    bool carryOut(const LateWrite &write);
    std::vector<LateWrite> lateWrites;

    std::uint32_t claimMask() const { return (1u << configuration.claimTags) - 1; }
    std::uint32_t raisedChannels() const;
    void updateChannels();
    void updateOutputs();
    // Finds registers that have changed since the last call. With a null function, none is reported.
    void findChanges(const std::function<void(std::uint32_t offset, std::uint32_t value)> &report);

    CrossTriggers *matrix;
    std::uint32_t pulsed = 0;    // channels that software raises for a moment
    std::uint32_t triggered = 0; // outputs that channels assert now
    std::uint32_t latched = 0;   // outputs that stay asserted until software acknowledges them
    std::array<std::uint32_t, 12 + 2 * maxTriggers> found{}; // values that findChanges last found
    SoftwareLock lock;
    qx::RegisterFrame<CrossTriggerUnit> frame;
};

// The channels that units share: those of a cluster, or of several clusters that the platform joins.
class CrossTriggers {
public:
    explicit CrossTriggers(unsigned channels = 4, bool showsAuthentication = true)
        : channels(channels)
        , showsAuthentication(showsAuthentication)
    {
    }
    ~CrossTriggers();
    CrossTriggers(const CrossTriggers &) = delete;

    CrossTriggerUnit &add(CrossTriggerUnit::Configuration configuration);
    std::uint32_t channelMask() const { return static_cast<std::uint32_t>((std::uint64_t{1} << channels) - 1); }

    const unsigned channels;
    const bool showsAuthentication; // otherwise CTIAUTHSTATUS of all units reads as 0

private:
    friend class CrossTriggerUnit;

    void channelsChanged();

    std::vector<std::unique_ptr<CrossTriggerUnit>> units;
    std::vector<CrossTriggerUnit *> members; // all units on these channels, including those of other clusters
};
