#include "Framework/WorkerThread.h"

#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

namespace {

struct Job : WorkerAction {
    explicit Job(std::function<void()> work) : work(std::move(work)) {}
    void Execute() override { work(); }

    std::function<void()> work;
};

} // namespace

TEST(WorkerThread, DoesJobsInOrderEvenAfterOneHasFailed)
{
    std::string log;
    WorkerThread worker("test");
    testing::internal::CaptureStderr();
    auto first = std::make_shared<Job>([&] { log += "1"; throw std::runtime_error("no"); });
    auto second = std::make_shared<Job>([&] { log += "2"; });
    worker.post(first);
    worker.post(second);
    worker.start();
    EXPECT_FALSE(worker.waitFor(*second));
    EXPECT_FALSE(worker.waitFor(*first));
    EXPECT_EQ(log, "12");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "WorkerThreadImpl Execute() threw: no\n");
}

TEST(WorkerThread, GivesUpWaitingForAJobThatHangs)
{
    std::promise<void> hang;
    auto released = std::make_shared<std::shared_future<void>>(hang.get_future());
    auto job = std::make_shared<Job>([released] { released->wait(); });
    {
        WorkerThread worker("test");
        worker.start();
        worker.post(job);
        worker.setPoller(std::chrono::milliseconds(1), [] { return WorkerThread::Wait::GiveUp; });
        EXPECT_FALSE(worker.waitFor(*job));
        worker.setPoller(std::chrono::milliseconds(1), [] { return WorkerThread::Wait::Stop; });
        EXPECT_TRUE(worker.waitFor(*job));
        worker.requestStop();
        EXPECT_TRUE(worker.waitFor(*job));
        EXPECT_FALSE(job->isDone());
    }
    hang.set_value();
}
