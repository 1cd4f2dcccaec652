#pragma once

#include "Core/Performance/SampleRecord.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/State/InstructionSampler.h"

#include <cstdint>
#include <optional>

class CoreStateRuvel;
namespace cp {
class SerializationInterface;
}

// Counts the instructions between two samples: an interval, and a random number that is added to the interval or counted down after it.
class SamplingInterval {
public:
    explicit SamplingInterval(bool isRandomSeparate)
        : isRandomSeparate(isRandomSeparate)
    {
    }

    void set(std::uint32_t newInterval, bool withRandom);
    // Begins a new interval.
    void restart();
    // Continues an interval that was interrupted at these counts.
    void resume(std::uint32_t newCount, std::uint32_t newRandomCount);
    // How many instructions come before the one to be sampled. pass() counts them, in one or more steps of at most this number.
    std::uint64_t left() const;
    void pass(std::uint64_t instructions);
    // Counts the sampled instruction.
    void take();

    std::uint32_t getCount() const { return count; }
    std::uint32_t getRandomCount() const { return inRandomPhase ? randomCount : 0; }
    void serialize(cp::SerializationInterface &serializer);

private:
    void reload();
    void step();

    const bool isRandomSeparate;
    std::uint32_t interval = 0, count = 0, randomCount = 0;
    std::uint32_t generator = 1; // 8 bits, never 0
    bool isRandom = false, inRandomPhase = false;
};

// The part of the statistical profiling unit that selects instructions and finds out what they do. Between samples, the core runs as usual.
class ProfilingSampler final : public InstructionSampler, private CoreTraceSources::Observer {
public:
    // Receives the samples.
    class Client {
    public:
        // Whether a trace tool wants a report of each instruction that could be sampled. Translated code can't run then.
        virtual bool isPopulationWatched() = 0;
        virtual void instructionStarted() = 0;
        virtual void sampleStarted() = 0;
        // isSelected is false if software doesn't want this kind of operation.
        virtual void sampleFinished(const SampleRecord &record, bool isSelected) = 0;

    protected:
        ~Client() = default;
    };

    ProfilingSampler(CoreStateRuvel &core, Client &client, bool isRandomSeparate);

    // What to collect
    struct Selection {
        bool branches = true, loads = true, stores = true, others = true;
    } selection;
    struct Contents {
        bool contextEL1 = false, contextEL2 = false, timestamp = false, hasPhysicalTime = false;
        bool physicalAddresses = false;
        bool registersInMemory = false; // addresses of registers that a guest hypervisor has in memory
        bool previousTargets = false;
    } contents;
    PhysicalSpace world = PhysicalSpace::Secure; // of the profiled code

    SamplingInterval interval;
    void start();
    void stop();

    void serialize(cp::SerializationInterface &serializer);

    // InstructionSampler
    void look() override;
    bool isDue() const override { return due; }
    void begin() override;
    void end() override;

private:
    void askForRefills();
    void passInstructions();
    void waitForSample();
    void reported(CoreTrace id, kq::TraceValues values) override;
    void noteBranch(std::uint64_t target, bool isIndirect);
    void noteAccess(SampleRecord::Kind kind, kq::TraceValues values);

    // The target of the latest branch. For a sampled instruction, that is the branch before it. Code reports branches while a sample is
    // near.
    class LatestBranch final : public CoreTraceSources::Observer {
    public:
        LatestBranch()
            : Observer({CoreTrace::BraDir, CoreTrace::BraIndir, CoreTrace::ExceptionReturn})
        {
        }
        void reported(CoreTrace id, kq::TraceValues values) override;

        std::optional<std::uint64_t> target; // unknown after a return from an exception

    private:
        bool hasReturned = false;
    };

    CoreStateRuvel &core;
    Client &client;
    SampleRecord record;
    bool isRunning = false, due = false, isSampling = false;
    bool isSelected = true; // whether software wants the current sample
    std::uint64_t seen = 0; // the core's instruction count at the last update
    std::uint64_t margin = 128; // how many instructions before a sample the core begins to check the time before each one
    std::uint64_t awaited = 0;  // how many instructions are left until that begins
    std::uint64_t refills = 0, startCycle = 0; // refills of the data cache, and cycles, before the sample
    LatestBranch latestBranch;
};
