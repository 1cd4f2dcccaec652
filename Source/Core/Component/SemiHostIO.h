#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

class WorkerThread;

// The console of semihosting. It works on a host thread of its own, so that waiting for input can be given up.
class SemiHostIO {
public:
    // A prefix, when there is one, starts every line of output.
    explicit SemiHostIO(std::string prefix);
    ~SemiHostIO();

    // Up to a line of standard input; -1 when the wait was given up.
    std::int64_t read(void *buffer, std::size_t size);
    void write(const void *data, std::size_t size, bool toStandardError);

private:
    class Action;

    WorkerThread &worker();

    std::string prefix;
    bool atLineStart[2] = {true, true}; // standard output, error
    std::unique_ptr<WorkerThread> thread; // from the first use on
};
