#include "Core/Component/SemiHost.h"

#include "Bus/MemoryCoreCallbackInterface.h"
#include "Core/Component/SemiHostIO.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EnvironmentVariables.h"
#include "Framework/SerializationInterface.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <stdexcept>
#include <unistd.h>

namespace {

constexpr std::uint64_t failure = ~std::uint64_t{0};
constexpr std::uint64_t longestPath = 260; // with the terminating zero
constexpr std::size_t bounceBuffer = 4096;

enum Operation : std::uint32_t {
    Open = 0x01,
    Close = 0x02,
    WriteCharacter = 0x03,
    WriteString = 0x04,
    Write = 0x05,
    Read = 0x06,
    ReadCharacter = 0x07,
    IsError = 0x08,
    IsTerminal = 0x09,
    Seek = 0x0a,
    FileLength = 0x0c,
    TemporaryName = 0x0d,
    Remove = 0x0e,
    Rename = 0x0f,
    Clock = 0x10,
    Time = 0x11,
    System = 0x12,
    ErrorNumber = 0x13,
    GetCommandLine = 0x15,
    HeapInformation = 0x16,
    Exit = 0x18,
    ExitExtended = 0x20,
    Elapsed = 0x30,
    SetHeapInformation = 0x100,
};

enum ExitReason : std::uint64_t { RunTimeError = 0x20023, ApplicationExit = 0x20026 };

// Handles are host file descriptors plus one; these three are the console.
enum Handle : std::uint64_t { StandardInput = 1, StandardOutput = 2, StandardError = 3 };

int descriptor(std::uint64_t handle)
{
    return static_cast<int>(handle) - 1;
}

} // namespace

SemiHost::SemiHost(const SemiHostConfig &config, const std::string &consoleName)
    : config(config)
    , exitTrace("ArchMsg.Error.exit_code",
                "DISPLAY exit code: %{EXITCODE} component kind: %{KIND} reason: %{REASON}",
                {{"EXITCODE", "Exit code to be returned"},
                 {"KIND", "Component kind that invoked the exit code trace"},
                 {"REASON", "Reason why the exit code trace was invoked (optional)"}})
    , io(std::make_unique<SemiHostIO>(config.prefix ? consoleName : ""))
{
}

SemiHost::~SemiHost()
{
    closeFiles();
}

void SemiHost::setConsole(SemiHostConsole *console)
{
    io->setConsole(console);
}

void SemiHost::attach(SemiHostAccessInterface &newCore)
{
    core = &newCore;
    core->setSemihostingHandler(config.enable ? this : nullptr);
}

void SemiHost::registerTraceSources(kq::ComponentTrace &registry)
{
    registry.addTraceSource(&exitTrace);
}

bool SemiHost::isAArch64() const
{
    return core->getInstructionSet() == 4;
}

std::uint64_t SemiHost::argument() const
{
    return isAArch64() ? core->readXRegister(1) : core->readCoreRegister(1);
}

void SemiHost::setResult(std::uint64_t value)
{
    if (isAArch64())
        core->writeXRegister(0, value);
    else
        core->writeCoreRegister(0, static_cast<std::uint32_t>(value));
}

std::uint64_t SemiHost::parameter(unsigned index) const
{
    const unsigned width = isAArch64() ? 8 : 4;
    std::uint64_t value = 0;
    core->readMemory(argument() + std::uint64_t{index} * width, &value, width);
    return value;
}

void SemiHost::writeParameter(unsigned index, std::uint64_t value)
{
    const unsigned width = isAArch64() ? 8 : 4;
    core->writeMemory(argument() + std::uint64_t{index} * width, &value, width);
}

// Stops early at memory that can't be read.
std::string SemiHost::readString(std::uint64_t address, std::uint64_t length) const
{
    std::string text;
    char character;
    while (text.size() < length && core->readMemory(address + text.size(), &character, 1))
        text += character;
    return text;
}

std::uint64_t SemiHost::saveError(std::int64_t result)
{
    lastError = errno;
    return static_cast<std::uint64_t>(result);
}

SemiHostTrapInterface::Result SemiHost::handleSemihostingCall()
{
    const std::uint64_t argumentAddress = argument();
    const auto operation = static_cast<std::uint32_t>(isAArch64() ? core->readXRegister(0) : core->readCoreRegister(0));
    switch (operation) {
    case Open:
        setResult(open());
        break;
    case Close:
        setResult(close());
        break;
    case WriteCharacter: {
        char character = 0;
        core->readMemory(argumentAddress, &character, 1);
        io->write(&character, 1, false);
        break;
    }
    case WriteString: {
        std::string text;
        char character;
        while (core->readMemory(argumentAddress + text.size(), &character, 1) && character)
            text += character;
        io->write(text.data(), text.size(), false);
        break;
    }
    case Write:
        setResult(write());
        break;
    case Read:
        return read();
    case ReadCharacter:
        return readCharacter();
    case IsError:
        setResult(static_cast<std::uint32_t>(parameter(0)) == 0xffffffff);
        break;
    case IsTerminal: {
        const std::uint64_t handle = parameter(0);
        setResult(handle >= StandardInput && handle <= StandardError && config.isTerminal[handle - 1]);
        break;
    }
    case Seek:
        setResult(seek());
        break;
    case FileLength:
        setResult(fileLength());
        break;
    case TemporaryName:
        setResult(temporaryName());
        break;
    case Remove:
        setResult(saveError(std::remove(readString(parameter(0), parameter(1)).c_str())));
        break;
    case Rename: {
        const std::string from = readString(parameter(0), parameter(1)), to = readString(parameter(2), parameter(3));
        setResult(saveError(std::rename(from.c_str(), to.c_str())));
        break;
    }
    case Clock:
        setResult(static_cast<std::uint64_t>(
            std::int64_t{static_cast<std::int32_t>(std::clock() / (CLOCKS_PER_SEC / 100))}));
        break;
    case Time:
        setResult(static_cast<std::uint64_t>(std::time(nullptr)));
        break;
    case System:
        setResult(saveError(std::system(readString(parameter(0), parameter(1)).c_str())));
        break;
    case ErrorNumber:
        setResult(static_cast<std::uint64_t>(std::int64_t{lastError}));
        break;
    case GetCommandLine:
        setResult(getCommandLine());
        break;
    case HeapInformation:
        heapInformation();
        setResult(0);
        break;
    case Exit:
        // A 32-bit core passes the reason itself, a 64-bit one a block.
        return isAArch64() ? doExit(parameter(0), parameter(1)) : doExit(argumentAddress, 0);
    case ExitExtended:
        return doExit(parameter(0), parameter(1));
    case Elapsed: {
        std::uint64_t count = core->getInstructionCount();
        if (isAArch64()) {
            core->writeMemory(argumentAddress, &count, 8);
        } else {
            core->writeMemory(argumentAddress, &count, 4);
            count >>= 32;
            core->writeMemory(argumentAddress + 4, &count, 4);
        }
        setResult(0);
        break;
    }
    case SetHeapInformation:
        config.heapBase = parameter(0);
        config.heapLimit = parameter(1);
        config.stackBase = parameter(2);
        config.stackLimit = parameter(3);
        setResult(0);
        break;
    default:
        break;
    }
    return Complete;
}

std::string SemiHost::resolveHostPath(const std::string &name) const
{
    const bool absolute = name.size() >= 4 && std::isalpha(static_cast<unsigned char>(name[0]))
        && name.compare(1, 3, ":\\\\") == 0;
    if (config.baseDirectory.empty() || absolute)
        return name;
    std::string path = config.baseDirectory;
    if (!path.ends_with('\\'))
        path += '\\';
    path += name;
    std::replace(path.begin(), path.end(), '\\', '/');
    return path.substr(0, longestPath);
}

std::uint64_t SemiHost::open()
{
    const std::uint64_t mode = parameter(1);
    // Text ends at its first zero.
    const std::string name = readString(parameter(0), std::min(parameter(2), longestPath - 1)).c_str();
    if (name == ":tt") {
        const std::uint64_t stream = mode >> 2 & 3;
        if (stream == 0)
            return StandardInput;
        if (stream == 1)
            return StandardOutput;
        return stream == 2 && config.useStandardError ? std::uint64_t{StandardError} : failure;
    }
    // By half the mode: reading, both, and the same again after emptying the file or at its end.
    static constexpr int access[] = {
        O_RDONLY, O_RDWR, O_WRONLY | O_CREAT | O_TRUNC, O_RDWR | O_CREAT | O_TRUNC, O_WRONLY | O_CREAT | O_APPEND,
        O_RDWR | O_CREAT | O_APPEND, O_RDONLY, O_RDONLY};
    if (mode > 15)
        return failure;
    const std::string path = resolveHostPath(name);
    const int file = ::open(path.c_str(), access[mode / 2] | O_CLOEXEC, 0600);
    saveError(file);
    if (file < 0)
        return failure;
    files[file] = {path, access[mode / 2]};
    return static_cast<std::uint64_t>(file) + 1;
}

std::uint64_t SemiHost::close()
{
    const std::uint64_t handle = parameter(0);
    if (handle >= StandardInput && handle <= StandardError)
        return 0;
    files.erase(descriptor(handle));
    return saveError(::close(descriptor(handle)));
}

void SemiHost::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("semihosting");
    serializer.field("heap_base", &config.heapBase);
    serializer.field("heap_limit", &config.heapLimit);
    serializer.field("stack_base", &config.stackBase);
    serializer.field("stack_limit", &config.stackLimit);
    serializer.field("last_error", &lastError);
    serializer.field("program_ended", &programEnded);
    std::size_t names = temporaryNames.size();
    serializer.start_array("temporary_names", &names);
    temporaryNames.resize(names);
    for (std::string &name : temporaryNames)
        serializer.field(nullptr, &name);
    serializer.end_array("temporary_names");
    serializeFiles(serializer);
    serializer.end_object("semihosting");
}

void SemiHost::closeFiles()
{
    for (const auto &file : files)
        ::close(file.first);
    files.clear();
}

void SemiHost::serializeFiles(cp::SerializationInterface &serializer)
{
    std::vector<std::pair<int, File>> list(files.begin(), files.end());
    std::size_t count = list.size();
    serializer.start_array("files", &count);
    if (!serializer.is_saving()) {
        closeFiles();
        list.resize(count);
    }
    for (auto &[number, file] : list) {
        std::int64_t position = serializer.is_saving() ? ::lseek(number, 0, SEEK_CUR) : 0;
        serializer.start_object(nullptr);
        serializer.field("descriptor", &number);
        serializer.field("path", &file.path);
        serializer.field("access", &file.access);
        serializer.field("position", &position);
        serializer.end_object(nullptr);
        if (serializer.is_saving())
            continue;
        // The guest knows the file by its number.
        const int opened = ::open(file.path.c_str(), (file.access & (O_ACCMODE | O_APPEND)) | O_CLOEXEC);
        const bool isFree = number > STDERR_FILENO && ::fcntl(number, F_GETFD) < 0;
        const bool isRight = opened == number || (opened >= 0 && isFree && ::dup3(opened, number, O_CLOEXEC) == number);
        if (opened >= 0 && opened != number)
            ::close(opened);
        if (!isRight)
            throw std::runtime_error("the program's file '" + file.path + "' can't be opened again");
        ::lseek(number, position, SEEK_SET);
        files[number] = file;
    }
    serializer.end_array("files");
}

std::uint64_t SemiHost::write()
{
    const std::uint64_t handle = parameter(0);
    std::uint64_t address = parameter(1), left = parameter(2);
    while (left > 0) {
        const std::uint64_t wanted = std::min<std::uint64_t>(left, bounceBuffer);
        const std::string bytes = readString(address, wanted);
        std::int64_t written = -1;
        if (handle == StandardOutput || handle == StandardError) {
            io->write(bytes.data(), bytes.size(), handle == StandardError);
            written = static_cast<std::int64_t>(bytes.size());
        } else if (handle != StandardInput) {
            written = ::write(descriptor(handle), bytes.data(), bytes.size());
            saveError(written);
        }
        if (written <= 0)
            return failure;
        left -= static_cast<std::uint64_t>(written);
        address += static_cast<std::uint64_t>(written);
        if (bytes.size() < wanted)
            break;
    }
    return left;
}

SemiHostTrapInterface::Result SemiHost::read()
{
    const std::uint64_t handle = parameter(0);
    std::uint64_t address = parameter(1), left = parameter(2);
    char buffer[bounceBuffer];
    while (left > 0) {
        const std::uint64_t wanted = std::min<std::uint64_t>(left, sizeof buffer);
        std::int64_t count = -1;
        if (handle == StandardInput) {
            count = io->read(buffer, wanted);
            if (count < 0) {
                core->stopCore();
                return ExecuteAgain;
            }
        } else if (handle != StandardOutput && handle != StandardError) {
            count = ::read(descriptor(handle), buffer, wanted);
            saveError(count);
        }
        for (std::int64_t i = 0; i < count; ++i)
            if (!core->writeMemory(address++, &buffer[i], 1))
                count = -1;
        if (count < 0) {
            setResult(failure);
            return Complete;
        }
        left -= static_cast<std::uint64_t>(count);
        if (static_cast<std::uint64_t>(count) < wanted)
            break;
    }
    setResult(left);
    return Complete;
}

SemiHostTrapInterface::Result SemiHost::readCharacter()
{
    signed char character;
    const std::int64_t count = io->read(&character, 1);
    if (count < 0) {
        core->stopCore();
        return ExecuteAgain;
    }
    // At the end of the input, as a failed call.
    setResult(count == 0 ? failure : static_cast<std::uint64_t>(std::int64_t{character}));
    return Complete;
}

std::uint64_t SemiHost::seek()
{
    return saveError(::lseek(descriptor(parameter(0)), static_cast<off_t>(parameter(1)), SEEK_SET));
}

std::uint64_t SemiHost::fileLength()
{
    const int file = descriptor(parameter(0));
    const off_t position = ::lseek(file, 0, SEEK_CUR);
    const std::uint64_t length = saveError(::lseek(file, 0, SEEK_END));
    if (position >= 0)
        ::lseek(file, position, SEEK_SET);
    return length;
}

std::uint64_t SemiHost::temporaryName()
{
    const std::uint64_t address = parameter(0), length = parameter(2);
    const std::size_t identifier = parameter(1) & 0xff;
    if (temporaryNames.size() <= identifier)
        temporaryNames.resize(identifier + 1);
    std::string &name = temporaryNames[identifier];
    if (name.empty()) {
        const std::string directory = QVEnvironmentVariables::get_env("TEMP").value_or("/tmp");
        std::string pattern = directory + "/korvex-" + std::to_string(::getpid()) + "XXXXXX";
        const int file = ::mkstemp(pattern.data());
        saveError(file);
        if (file < 0)
            return failure;
        ::close(file);
        name = pattern;
    }
    if (name.size() + 1 > length)
        return failure;
    for (std::size_t i = 0; i <= name.size(); ++i)
        core->writeMemory(address + i, &name.c_str()[i], 1);
    return 0;
}

std::uint64_t SemiHost::getCommandLine()
{
    const std::uint64_t address = parameter(0), length = parameter(1);
    const std::uint64_t count = length == 0 ? 0 : std::min<std::uint64_t>(config.commandLine.size(), length - 1);
    if (length != 0) {
        const std::string text = config.commandLine.substr(0, count);
        for (std::uint64_t i = 0; i <= count; ++i)
            core->writeMemory(address + i, &text.c_str()[i], 1);
    }
    writeParameter(1, count);
    writeParameter(0, address);
    return 0;
}

void SemiHost::heapInformation()
{
    const unsigned width = isAArch64() ? 8 : 4;
    std::uint64_t block = parameter(0);
    for (const std::uint64_t value : {config.heapBase, config.heapLimit, config.stackBase, config.stackLimit}) {
        core->writeMemory(block, &value, width);
        block += width;
    }
}

SemiHostTrapInterface::Result SemiHost::doExit(std::uint64_t reason, std::uint64_t subcode)
{
    const auto code = static_cast<std::int32_t>(subcode);
    core->stopCore();
    programEnded = true;
    if (reason == RunTimeError) {
        exitTrace.fire(std::max(code, 1), "semihost",
                        "semi host exception 0x20023 (Stopped_RunTimeErrorUnknown) was invoked");
        if (QVEnvironmentVariables::is_env_present("KORVEX_EXIT_ON_SEMIHOST_RUNTIME_ERROR")) {
            std::fprintf(stderr, "emu: host signal %llu\n", static_cast<unsigned long long>(subcode));
            std::exit(255);
        }
        return Complete;
    }
    if (reason == ApplicationExit) {
        if (code)
            exitTrace.fire(code, "semihost", "semi host exception 0x20026 (Stopped_ApplicationExit) was invoked");
        if (QVEnvironmentVariables::is_env_present("KORVEX_EXIT_ON_SEMIHOST_REPORT_EXCEPTION"))
            std::exit(code);
        return ExecuteAgain;
    }
    return Complete;
}
