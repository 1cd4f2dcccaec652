#include "Core/Component/Core.h"
#include "Debug/AttachedDebugger.h"
#include "Debug/Checkpoint/CheckpointInterface.h"
#include "Debug/Checkpoint/WenxStreamInterface.h"
#include "Debug/NuvioHost.h"
#include "Guest/GuestProgram.h"
#include "Random/Effort.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <unistd.h>

// Gives the simulator damaged images and checkpoints, and random messages. It may refuse or accept them, but must not crash.

namespace {

std::string contentsOf(const std::string &file)
{
    std::ostringstream text;
    text << std::ifstream(file, std::ios::binary).rdbuf();
    return text.str();
}

// Damages a few places, more often near the beginning, where headers are.
std::string mutated(std::string bytes, std::mt19937 &random)
{
    constexpr char interesting[] = {0, 1, 127, -128, -1, '0', '9', '-', '"', '}'};
    for (unsigned changes = 1 + random() % 4; changes > 0 && !bytes.empty(); --changes) {
        const std::size_t place = random() % std::min<std::size_t>(bytes.size(), random() % 2 ? 0x100 : bytes.size());
        switch (random() % 6) {
        case 0: bytes[place] = static_cast<char>(random()); break;
        case 1: bytes[place] = static_cast<char>(bytes[place] ^ 1 << random() % 8); break;
        case 2: bytes.resize(place); break;
        case 3: bytes.insert(place, bytes.substr(random() % bytes.size(), random() % 64)); break;
        case 4: bytes.erase(place, random() % 16); break;
        default: std::fill_n(bytes.begin() + static_cast<std::ptrdiff_t>(place), std::min<std::size_t>(bytes.size() - place, 1 + random() % 8), interesting[random() % sizeof interesting]);
        }
    }
    return bytes;
}

struct Scratch {
    Scratch() { std::filesystem::create_directories(directory); }
    ~Scratch() { std::filesystem::remove_all(directory); }
    const std::string directory = std::filesystem::temp_directory_path() / ("quorin-mutated-" + std::to_string(::getpid()));
};

const host::Settings withoutServices{{"cpu0.semihosting-enable", "0"}};

}

// An ELF file, and small files in three text formats. They are loaded, but not run.
TEST(RandomInput, ImagesAreLoadedOrRefused)
{
    const Scratch scratch;
    const std::string file = scratch.directory + "/image";
    const std::string images[] = {
        contentsOf(QUORIN_ROOT "/Guests/hello.elf"), ":10010000214601360121470136007EFE09D2190140\n:00000001FF\n",
        "S00F000068656C6C6F202020202000003C\nS11F00007C0802A6900100049421FFF07C6C1B787C8C23783C6000003863000026\nS9030000FC\n", "@1000\n01 02 03 04\n"};
    host::Machine machine("QOR_Sarnv8-A_MP", withoutServices);
    AttachedDebugger debugger(machine);
    testing::internal::CaptureStdout(); // hides warnings about the images
    for (const unsigned seed : randomSeeds(400)) {
        SCOPED_TRACE("RANDOM_SEED=" + std::to_string(seed));
        std::mt19937 random(seed);
        std::ofstream(file, std::ios::binary) << mutated(images[seed % std::size(images)], random);
        try {
            machine.load(file);
        } catch (const std::exception &) {
        }
        debugger.target.OskiExecLoadApplication(file.c_str(), true, false, nullptr);
    }
    testing::internal::GetCapturedStdout();
}

// After each attempt, the core runs on in whatever state it has then.
TEST(RandomInput, CheckpointsOfCoresAreRestoredOrRefused)
{
    const Scratch scratch;
    host::Machine machine("QOR_Sarnv8-A_MP", withoutServices);
    machine.load(QUORIN_ROOT "/Guests/integer.elf");
    machine.run(10'000);
    auto &checkpoint = dynamic_cast<cp::CheckpointInterface &>(*machine.debugInterfaces().at("cluster.cpu0")->ObtainInterface("CheckpointInterface0", 0, nullptr));
    const auto transfer = [&](bool isSaving) {
        wenx::WenxStreamInterface streams(scratch.directory, "core");
        return isSaving ? checkpoint.save(&streams) : checkpoint.restore(&streams);
    };
    ASSERT_TRUE(transfer(true));
    const std::string file = scratch.directory + "/core-root", right = contentsOf(file);
    const auto seeds = randomSeeds(100);
    unsigned refused = 0;
    for (const unsigned seed : seeds) {
        SCOPED_TRACE("RANDOM_SEED=" + std::to_string(seed));
        std::mt19937 random(seed);
        std::ofstream(file, std::ios::binary) << mutated(right, random);
        refused += !transfer(false);
        machine.run(1000);
    }
    EXPECT_GE(refused, seeds.size() / 100);
    std::ofstream(file, std::ios::binary) << right;
    EXPECT_TRUE(transfer(false));
}

TEST(RandomInput, MessagesAreAnswered)
{
    using namespace nuvio::r0master;
    const Scratch scratch;
    NuvioHost host;
    host::Machine machine("QOR_Sarnv8-A_MP", withoutServices, {{"kq.CANuvioInterface", &host}});
    NuvioInstance client{host, "client.random"};
    const std::uint64_t core = host.instances.at("component.cluster.cpu0");
    std::vector<std::string> functions;
    const NuvioValue described = client.call(core, "instance_getFunctionInfo", {});
    for (const NuvioValue::Member &function : described.as<NuvioValue::Object>())
        if (!function.name.starts_with("checkpoint_")) // these functions would write files
            functions.push_back(function.name);
    const auto randomValue = [](std::mt19937 &random) -> NuvioValue {
        switch (random() % 8) {
        case 0: return {};
        case 1: return ~0ull >> random() % 64;
        case 2: return NuvioValue::Words{random() % 64, ~0ull >> random() % 64, 1};
        case 3: return "A64";
        case 4: return true;
        case 5: return NuvioValue::Array{NuvioValue::Object{{"name", "X"}}};
        default: return random() % 64;
        }
    };
    const auto seeds = randomSeeds(3000);
    unsigned answered = 0;
    for (const unsigned seed : seeds) {
        SCOPED_TRACE("RANDOM_SEED=" + std::to_string(seed));
        std::mt19937 random(seed);
        const std::string &name = functions[random() % functions.size()];
        NuvioValue::Object arguments;
        for (const NuvioValue::Member &argument : described.find(name)->find("args")->as<NuvioValue::Object>())
            if (random() % 8)
                arguments.push_back({argument.name, randomValue(random)});
        try {
            client.call(core, name, arguments);
            ++answered;
        } catch (const NuvioErrorException &) {
        }
        // The same call as a notification, with up to three 64-bit words of the encoded message changed at random.
        NuvioValue::Words message{0, 0, core};
        NuvioValue(name).appendTo(message);
        NuvioValue(arguments).appendTo(message);
        for (unsigned changes = random() % 4; changes > 0; --changes)
            message[3 + random() % (message.size() - 3)] = random() % 2 ? ~0ull << random() % 64 : std::uint64_t{random()} << 32 | random();
        message[0] = 0xE120ull << 48 | message.size();
        host.getRemoteInterface()->nuvioHandleMessage(message.data());
        if (seed % 100 == 0) {
            client.call(core, "perInstanceExecution_setState", {{"enable", true}}); // a message may have stopped the core
            machine.run(100);
        }
    }
    EXPECT_GE(answered, seeds.size() / 30);
}
