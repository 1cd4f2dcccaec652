#include "Core/Component/SemiHostIO.h"

#include "Framework/WorkerThread.h"

#include <cstdio>
#include <cstring>
#include <vector>

// One transfer, done on the worker thread. The flags of the SemiHostIO are the worker's while the transfer runs.
class SemiHostIO::Action : public WorkerAction {
public:
    enum Operation { Read, WriteOutput, WriteError };

    Action(SemiHostIO &owner, Operation operation, std::vector<char> bytes)
        : owner(owner)
        , operation(operation)
        , bytes(std::move(bytes))
    {
    }

    void Execute() override
    {
        if (operation == Read)
            readLine();
        else
            write();
    }

    SemiHostIO &owner;
    const Operation operation;
    std::vector<char> bytes; // to write, or room for what is read and then that alone

private:
    void readLine()
    {
        std::size_t count = 0;
        while (count < bytes.size()) {
            const int character = std::getchar();
            if (character == EOF)
                break;
            bytes[count++] = static_cast<char>(character);
            if (character == '\n')
                break;
        }
        bytes.resize(count);
    }

    void write()
    {
        std::FILE *const stream = operation == WriteError ? stderr : stdout;
        if (owner.prefix.empty()) {
            std::fwrite(bytes.data(), 1, bytes.size(), stream);
        } else {
            bool &lineStart = owner.atLineStart[operation == WriteError];
            for (const char character : bytes) {
                if (lineStart)
                    std::fprintf(stream, "%s>", owner.prefix.c_str());
                std::fputc(character, stream);
                lineStart = character == '\n';
            }
        }
        std::fflush(stream);
    }
};

SemiHostIO::SemiHostIO(std::string prefix, std::chrono::milliseconds idleInterval, std::function<bool()> mayWait)
    : prefix(std::move(prefix))
    , idleInterval(idleInterval)
    , mayWait(std::move(mayWait))
{
}

SemiHostIO::~SemiHostIO() = default;

WorkerThread &SemiHostIO::worker()
{
    if (!thread) {
        thread = std::make_unique<WorkerThread>("HostIO");
        thread->setPoller(idleInterval, [this] { return mayWait() ? WorkerThread::Wait::GoOn : WorkerThread::Wait::Stop; });
        thread->start();
    }
    return *thread;
}

std::int64_t SemiHostIO::read(void *buffer, std::size_t size)
{
    std::size_t count;
    if (console && console->readInput(buffer, size, count))
        return count == 0 && !mayWait() ? -1 : static_cast<std::int64_t>(count);
    const auto action = std::make_shared<Action>(*this, Action::Read, std::vector<char>(size));
    worker().post(action);
    if (worker().waitFor(*action) || !action->isDone())
        return -1;
    std::memcpy(buffer, action->bytes.data(), action->bytes.size());
    return static_cast<std::int64_t>(action->bytes.size());
}

void SemiHostIO::write(const void *data, std::size_t size, bool toStandardError)
{
    if (console && console->writeOutput(data, size, toStandardError))
        return;
    const char *const bytes = static_cast<const char *>(data);
    const auto action = std::make_shared<Action>(*this, toStandardError ? Action::WriteError : Action::WriteOutput,
                                                 std::vector<char>(bytes, bytes + size));
    worker().post(action);
    worker().waitFor(*action);
}
