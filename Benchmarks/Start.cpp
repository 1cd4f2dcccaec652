// From the start of a process to the model's first instruction, as users of many short runs feel it.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include <spawn.h>
#include <sys/wait.h>

namespace {

void startProgram(benchmark::State &state, std::vector<std::string> options)
{
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    options.insert(options.begin(), folder / "quorin");
    options.insert(options.end(), {"--limit", "1", folder.parent_path() / "Guests/hello.elf"});
    std::vector<char *> arguments;
    for (std::string &option : options)
        arguments.push_back(option.data());
    arguments.push_back(nullptr);
    for (auto _ : state) {
        pid_t program;
        int status = 0;
        if (posix_spawn(&program, arguments[0], nullptr, nullptr, arguments.data(), nullptr) != 0 || waitpid(program, &status, 0) != program)
            throw std::runtime_error("can't run " + options[0]);
        if (!WIFEXITED(status) || WEXITSTATUS(status) != 1)
            state.SkipWithError("the program didn't end at its limit");
    }
}

}

BENCHMARK_CAPTURE(startProgram, architecture, {})->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(startProgram, eight cores of a product, {"--model", "QOR_Pravo-Furno", "--set", "NUM_CORES=8"})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
