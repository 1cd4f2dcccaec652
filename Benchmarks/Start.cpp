// The time from the start of the simulator's process to the guest's first output, which matters to users of many short runs.

#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

void startProgram(benchmark::State &state, std::vector<std::string> options)
{
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    options.insert(options.begin(), folder / "quorin");
    options.push_back(folder.parent_path() / "Guests/hello.elf");
    std::vector<char *> arguments;
    for (std::string &option : options)
        arguments.push_back(option.data());
    arguments.push_back(nullptr);
    for (auto _ : state) {
        int output[2];
        if (pipe2(output, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
        pid_t program;
        const auto start = std::chrono::steady_clock::now();
        if (posix_spawn(&program, arguments[0], &actions, nullptr, arguments.data(), nullptr) != 0)
            throw std::runtime_error("can't run " + options[0]);
        close(output[1]);
        char text[256];
        const bool hasSpoken = read(output[0], text, sizeof text) > 0;
        state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        while (read(output[0], text, sizeof text) > 0) {}
        close(output[0]);
        waitpid(program, nullptr, 0);
        posix_spawn_file_actions_destroy(&actions);
        if (!hasSpoken)
            state.SkipWithError("the guest said nothing");
    }
}

}

BENCHMARK_CAPTURE(startProgram, architecture, {})->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK_CAPTURE(startProgram, eight cores of a product, {"--model", "QOR_Pravo-Furno", "--set", "NUM_CORES=8"})
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
