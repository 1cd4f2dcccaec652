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

// How many instructions lie between two that are sampled: an interval, and a random number that is added to it or counted
// down after it.
class SamplingInterval {
public:
    explicit SamplingInterval(bool isRandomSeparate)
        : isRandomSeparate(isRandomSeparate)
    {
    }

    void set(std::uint32_t newInterval, bool withRandom);
    // Begins a new one.
    void restart();
    // Goes on with one that was interrupted, where these counts stood.
    void resume(std::uint32_t newCount, std::uint32_t newRandomCount);
    // Instructions until then, without the sampled one. They pass in one or more steps, of at most that number.
    std::uint64_t left() const;
    void pass(std::uint64_t instructions);
    // The sampled one.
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

// The part of the statistical profiling unit that chooses instructions and finds out what they do. Between them the core
// runs as ever.
class ProfilingSampler final : public InstructionSampler, private CoreTraceSources::Observer {
public:
    // Gets the samples.
    class Client {
    public:
        // Somebody wants to hear of each instruction that might be sampled: none is left to translated code.
        virtual bool isPopulationWatched() = 0;
        virtual void instructionStarted() = 0;
        virtual void sampleStarted() = 0;
        // Not selected: its kind of operation isn't wanted.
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
        bool registersInMemory = false; // the addresses of such accesses
        bool previousTargets = false;
    } contents;
    PhysicalSpace world = PhysicalSpace::Secure; // of the code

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

    // Where the latest branch led. Of a sampled one, that is what came before: code tells of it while a sample is near.
    class LatestBranch final : public CoreTraceSources::Observer {
    public:
        LatestBranch()
            : Observer({CoreTrace::BraDir, CoreTrace::BraIndir, CoreTrace::ExceptionReturn})
        {
        }
        void reported(CoreTrace id, kq::TraceValues values) override;

        std::optional<std::uint64_t> target; // unknown behind a return from an exception

    private:
        bool hasReturned = false;
    };

    CoreStateRuvel &core;
    Client &client;
    SampleRecord record;
    bool isRunning = false, due = false, isSampling = false;
    bool isSelected = true; // the present sample
    std::uint64_t seen = 0; // instructions
    std::uint64_t margin = 128; // how long before a sample the core begins to stop anywhere
    std::uint64_t awaited = 0;  // instructions until then
    std::uint64_t refills = 0; // of the data cache, before the sample
    LatestBranch latestBranch;
};
