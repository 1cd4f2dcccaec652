#include "Framework/Signal.h"

#include <benchmark/benchmark.h>

// The time of a call through connected ports, and of a virtual call that does the same.

namespace {

struct Receiver {
    virtual ~Receiver() = default;
    virtual void receive(kq::Signal::State state) { sum += state; }
    void receiveSignal(kq::Signal::State state) { sum += state; }

    std::uint64_t sum = 0;
};

// A second class, so that the compiler can't guess which one is called.
struct OtherReceiver : Receiver {
    void receive(kq::Signal::State state) override { sum -= state; }
};

void virtualCall(benchmark::State &state)
{
    OtherReceiver receiver;
    Receiver *hidden = &receiver;
    for (auto _ : state) {
        benchmark::DoNotOptimize(hidden);
        hidden->receive(kq::Signal::Clear);
    }
}

void connectedPorts(benchmark::State &state)
{
    Receiver receiver;
    kq::Signal output, passedOn, input;
    kq::connectPorts(output, passedOn);
    kq::connectPorts(passedOn, input);
    input.setValue.addBehaviour<&Receiver::receiveSignal>(&receiver);
    for (auto _ : state) {
        benchmark::DoNotOptimize(&output);
        output.drive(kq::Signal::Clear);
    }
}

} // namespace

BENCHMARK(virtualCall);
BENCHMARK(connectedPorts);
