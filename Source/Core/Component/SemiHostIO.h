#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

class WorkerThread;

// A console in place of the host's, for as long as somebody attends to it.
class SemiHostConsole {
public:
    virtual ~SemiHostConsole() = default;

    // Both are false when the host's is to be used.
    virtual bool readInput(void *buffer, std::size_t size, std::size_t &count) = 0;
    virtual bool writeOutput(const void *data, std::size_t size, bool toStandardError) = 0;
};

// The console of semihosting. What has to wait does so on a host thread of its own, so that it can be given up.
class SemiHostIO {
public:
    // A prefix, when there is one, starts every line of output. While something is waited for, mayWait is asked at the interval.
    SemiHostIO(const std::string &prefix, std::chrono::milliseconds idleInterval, std::function<bool()> mayWait);
    ~SemiHostIO();

    void setConsole(SemiHostConsole *newConsole) { console = newConsole; }

    // Up to a line of standard input; -1 when the wait was given up.
    std::int64_t read(void *buffer, std::size_t size);
    void write(const void *data, std::size_t size, bool toStandardError);

private:
    class Action;

    WorkerThread &worker();

    SemiHostConsole *console = nullptr;
    std::string prefix;
    const std::chrono::milliseconds idleInterval;
    const std::function<bool()> mayWait;
    bool atLineStart[2] = {true, true}; // standard output, error
    std::unique_ptr<WorkerThread> thread; // from the first use on
};
