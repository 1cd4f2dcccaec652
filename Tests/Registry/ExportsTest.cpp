#include "Framework/BackendCommand.h"
#include "Registry/Version.h"

#include <gtest/gtest.h>

#include <dlfcn.h>

namespace {

// The library as a foreign host loads it, beside the copy that the tests are linked to.
class Library : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(handle) << dlerror(); }
    ~Library() override { dlclose(handle); }

    template<class Function>
    Function *find(const char *name)
    {
        auto *function = reinterpret_cast<Function *>(dlsym(handle, name));
        EXPECT_TRUE(function) << name;
        return function;
    }

    void *const handle = dlopen(QUORIN_BUILD "/libquorin.so", RTLD_NOW | RTLD_LOCAL);
};

} // namespace

TEST_F(Library, TellsItsVersion)
{
    int major = 0, minor = 0, patch = 0;
    find<decltype(getQuorinVersion)>("getQuorinVersion")(&major, &minor, &patch);
    EXPECT_EQ(std::tuple(major, minor, patch), std::tuple(11, 16, 26));
}

TEST_F(Library, PassesCommandsToTheHostsObject)
{
    struct Echo : BackendCommand {
        void execute(const std::string &command, std::string &reply) override { reply = command + "!"; }
    } echo;
    const char *reply = nullptr;
    std::uint64_t length = 0;
    EXPECT_EQ(find<decltype(DoBackendCallbackCommand)>("DoBackendCallbackCommand")(&echo, "stop now", 4, &reply, &length), 5u);
    EXPECT_STREQ(reply, "stop!");
    EXPECT_EQ(length, 5u);
}
