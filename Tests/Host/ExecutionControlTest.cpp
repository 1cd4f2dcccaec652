// Tests how a platform runs and stops the simulation for debuggers, with a platform that can't be reset.

#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"
#include "Host/ExecutionControl.h"

#include <gtest/gtest.h>

TEST(ExecutionControl, DoesWithoutWhatThePlatformCannotDo)
{
    host::Simulation simulation;
    host::ExecutionControl execution(simulation);
    kq::ComponentTrace traces("Unit", "1.0");
    kq::OskiBase target("unit", &execution, traces);
    EXPECT_EQ(target.OskiExecReset(0), zorvane::OskiStatusUnsupported);
    EXPECT_EQ(execution.run([&] { return simulation.scheduler.run(); }, [] { return false; }), host::Scheduler::End::Idle);
}
