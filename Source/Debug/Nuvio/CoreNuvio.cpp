/*
 * Offers a core to the clients of a message connection: stepping, disassembly, loading of images,
 * checkpoints and the level of synchronization. add() registers each function under its name and
 * makes sure that the core has been described before the first one runs. The functions check their
 * arguments, reach the state of execution through inSimulation(), and report failures as
 * NuvioErrorException, which inSimulation() carries out to the caller. Raw image data from a file,
 * a message or a caller's function ends in writeImage(), while the target loads programs itself.
 * The list of images has a lock of its own.
 */
#include "Debug/Nuvio/CoreNuvio.h"

#include "Core/Component/Core.h"
#include "Core/Component/SemiHost.h"
#include "Core/State/CoreState.h"
#include "Debug/Checkpoint/WenxStreamInterface.h"
#include "Debug/CoreOski.h"
#include "Debug/CoreOskiDisassembler.h"
#include "Loader/FileInterface.h"

#include <algorithm>
#include <exception>
#include <stdexcept>

using namespace nuvio::r0master;
using namespace zorvane;

// Gives a null pointer when the simulation has no connection, so the caller has to be ready for a
// core without this interface.
std::unique_ptr<CoreNuvio> CoreNuvio::create(Core &core, CoreOski &target, const std::string &instanceName, kq::SimulationContext *context)
{
    NuvioConnectionInterface *const connection = findConnection(context);
    return std::unique_ptr<CoreNuvio>(connection ? new CoreNuvio(core, target, *connection, "component." + instanceName) : nullptr);
}

// The disassembler is a reference to an object behind the target's interface, so the target must
// outlive this object, whose destructor also still calls it.
CoreNuvio::CoreNuvio(Core &core, CoreOski &target, NuvioConnectionInterface &connection, const std::string &name)
    : core(core)
    , target(target)
    , disassembler(static_cast<CoreOskiDisassembler &>(*target.ObtainInterface("zorvane.SOskiDisassembler2", 0, nullptr)).getCoreDisassembler())
    , instance(connection, name)
    , events(instance, [this] { return listEventSources(); })
{
    instance.setProperty("componentName", core.getModelName());
    instance.setProperty("componentType", "Core");
    instance.setProperty("executesSoftware", 1u);
    instance.setProperty("register.canonicalRnScheme", "ElfDwarf");
    instance.setProperty("memory.canonicalMsnScheme", "quorin/memoryspaces");
    // Describing the core is put off until somebody asks for the properties or calls a function,
    // whichever comes first. Both ways share one flag, so it happens once.
    instance.completeProperties = [this] { std::call_once(described, [this] { readDescription(); }); };
    // The cast makes the address that of the very base class which the description names to
    // clients.
    instance.publishPointer("ComponentTraceInterface", static_cast<Vrex::v1::ComponentTraceInterface *>(&core.getTraceRegistry()),
                            "The trace sources of the core, as Vrex::v1::ComponentTraceInterface.");
    addResourceFunctions();
    addMemoryFunctions();
    addBreakpointFunctions();
    addExecutionFunctions();
    addSyncLevelFunctions();
    addSemihostingFunctions();
    chooseCallbacks();
}

CoreNuvio::~CoreNuvio()
{
    // The semihosting belongs to the core and may live on, so it must not keep a pointer to this
    // object. A core may also have none.
    if (SemiHost *const semihosting = core.getSemihosting())
        semihosting->interceptor = nullptr;
    instance.disconnect();
    events.endStreams(); // may register callbacks again, so they are removed after this
    target.OskiXfaceRemoveCallback(this);
}

// Wraps the member function in a closure that holds this object, so no call may arrive after the
// destructor has disconnected the instance. If readDescription() throws, call_once leaves the flag
// unset and the next call tries again. readDescription() itself must not call a function
// registered here, as call_once would then wait for itself.
void CoreNuvio::add(const char *name, const char *description, std::vector<NuvioFunction::Argument> arguments, const char *result,
                    Value (CoreNuvio::*function)(const Arguments &))
{
    instance.addFunction({name, description, std::move(arguments), result, [this, function](const Arguments &given) {
                              std::call_once(described, [this] { readDescription(); });
                              return (this->*function)(given);
                          }});
}

// Functions such as getDisassembly() look things up in the description of memory, which is why
// add() has this done before them. The version and the text come from the target, and so are
// missing from the properties until this has run.
void CoreNuvio::readDescription()
{
    target.ObtainInterface("zorvane.Oski2", 0, nullptr);
    describeMemory();
    describeRegisters();
    describeParameters();
    OskiTargetInfo_t info;
    target.OskiGetTargetInfo(&info);
    instance.setProperty("version", info.version);
    instance.setProperty("description", info.description);
}

// Lets work fail with an exception although it runs inside a call of the target: the exception is
// caught there, kept, and thrown again after that call has returned. Only classes derived from
// std::exception are carried over this way. The work and its result are held by reference, which
// is sound because the target's call is over before they are used.
CoreNuvio::Value CoreNuvio::inSimulation(const std::function<Value()> &work)
{
    Value result;
    std::exception_ptr failure;
    target.inSimulation([&] {
        try {
            result = work();
        } catch (const std::exception &) {
            failure = std::current_exception();
        }
        return OskiStatusOk;
    });
    if (failure)
        std::rethrow_exception(failure);
    return result;
}

// --- Execution

namespace {

// Instructions are the only unit in which steps are counted here; a request for another one, such
// as cycles, is refused before the core is touched.
void requireInstructions(const NuvioArguments &arguments)
{
    const auto unit = arguments.get<std::string>("unit");
    if (unit != "instruction")
        throw NuvioErrorException(E_unit_not_supported, "The unit must be instruction");
}

}

void CoreNuvio::addExecutionFunctions()
{
    // The names of arguments have to match those that the functions ask for. A third element of
    // true marks an argument that may be left out, and the functions look for such a one with
    // find() before they rely on it.
    const NuvioFunction::Argument unit{"unit", "String"};
    add("step_setup", "Lets the core execute so many instructions when the simulation next runs, and stops it then. 0 cancels that.",
        {{"steps", "NumberU64"}, unit}, "Null", &CoreNuvio::setUpSteps);
    add("step_getRemainingSteps", "How many are left; 0 when the core runs freely.", {unit}, "NumberU64", &CoreNuvio::getRemainingSteps);
    add("step_getStepCounterValue", "The instructions that the core has executed.", {unit}, "NumberU64", &CoreNuvio::getStepCounter);
    add("perInstanceExecution_setState", "Whether the core takes part when the simulation runs.", {{"enable", "Boolean"}}, "Null",
        &CoreNuvio::setExecutionState);
    add("perInstanceExecution_getState", "Whether it does.", {}, "Object", &CoreNuvio::getExecutionState);
    add("disassembler_getModes", "The instruction sets that can be shown.", {}, "DisassemblyMode[]", &CoreNuvio::getDisassemblyModes);
    add("disassembler_getCurrentMode", "The one that the core executes.", {}, "String", &CoreNuvio::getCurrentDisassemblyMode);
    add("disassembler_getDisassembly", "Shows memory as instructions; the last line only tells where the next call goes on.",
        {{"spaceId", "NumberU64"}, {"address", "NumberU64"}, {"maxAddr", "NumberU64", true}, {"count", "NumberU64"}, {"mode", "String"}},
        "DisassemblyLine[]", &CoreNuvio::getDisassembly);
    add("disassembler_disassembleOpcode", "Shows an instruction as if it were at the address.",
        {{"address", "NumberU64"}, {"opcode", "NumberU64[]"}, {"mode", "String"}}, "DisassemblyLine", &CoreNuvio::disassembleOpcode);
    const NuvioFunction::Argument address{"rawAddr", "NumberU64", true}, space{"rawSpaceId", "NumberU64", true};
    add("image_loadFile", "Loads a program, or any file's bytes to an address.", {{"path", "String"}, address, space}, "Null",
        &CoreNuvio::loadImageFile);
    const NuvioFunction::Argument path{"path", "String", true};
    add("image_loadData", "Loads bytes to an address.", {{"data", "NumberU64[]"}, {"size", "NumberU64"}, path, address, space}, "Null",
        &CoreNuvio::loadImageData);
    add("image_loadDataPull", "Does the same with bytes that the caller's function image_loadDataRead gives piece by piece.",
        {{"tag", "NumberU64"}, path, address, space}, "Null", &CoreNuvio::pullImageData);
    add("image_getMetaInfoList", "What has been loaded.", {}, "ImageMetaInfo[]", &CoreNuvio::getImages);
    add("image_clearMetaInfoList", "Forgets that.", {}, "Null", &CoreNuvio::forgetImages);
    const NuvioFunction::Argument directory{"checkpointDir", "String"};
    add("checkpoint_save", "Saves the state of the core to a directory of the simulation's machine.", {directory}, "Null",
        &CoreNuvio::saveCheckpoint);
    add("checkpoint_restore", "Gives the core the state that was saved there.", {directory}, "Null", &CoreNuvio::restoreCheckpoint);
}

CoreNuvio::Value CoreNuvio::setUpSteps(const Arguments &arguments)
{
    const std::uint64_t steps = arguments.get("steps");
    requireInstructions(arguments);
    // The exception for a refused step count is thrown in the middle of the work and reaches the
    // client by way of inSimulation(). Clearing with 0 has no such failure.
    return inSimulation([&] {
        if (steps == 0)
            core.clearPendingStep();
        else if (!target.setUpSteps(steps))
            throw NuvioErrorException(E_stepping_blocked, "Failed to set the remaining step count");
        return Value();
    });
}

CoreNuvio::Value CoreNuvio::getRemainingSteps(const Arguments &arguments)
{
    requireInstructions(arguments);
    return inSimulation([this] { return core.getPendingStepCount(); });
}

CoreNuvio::Value CoreNuvio::getStepCounter(const Arguments &arguments)
{
    requireInstructions(arguments);
    return inSimulation([this] { return core.getState().instructionCount; });
}

CoreNuvio::Value CoreNuvio::setExecutionState(const Arguments &arguments)
{
    // The argument is fetched in the capture, so a bad one fails before the simulation is
    // involved. The clock is told that the debugger is the cause of the stop.
    return inSimulation([this, isEnabled = arguments.get<bool>("enable")] {
        core.getScheduler().setClockStopped(!isEnabled, CoreClock::ByDebugger);
        return Value();
    });
}

CoreNuvio::Value CoreNuvio::getExecutionState(const Arguments &)
{
    // Asks the clock itself and not for the value that was last set.
    return inSimulation([this] { return Value::Object{{"enable", !core.getScheduler().getClock().isStopped()}}; });
}

// --- How exact the core is

void CoreNuvio::addSyncLevelFunctions()
{
    const NuvioFunction::Argument level{"syncLevel", "NumberU64"};
    add("syncLevel_request",
        "Lets the core be stopped, and show its state, at least so often: 0 when its slice ends, 1 the same with an exact state whenever somebody is "
        "called, 2 also behind each load and store, 3 behind each instruction.",
        {level}, "Null", &CoreNuvio::requestSyncLevel);
    add("syncLevel_release", "Takes such a request back.", {level}, "Null", &CoreNuvio::releaseSyncLevel);
    add("syncLevel_get", "The level in force, and how many ask for each.", {}, "SyncLevelState", &CoreNuvio::getSyncLevel);
}

static std::uint32_t syncLevelOf(const NuvioArguments &arguments)
{
    const std::uint64_t level = arguments.get("syncLevel");
    // Tested before the value is narrowed to 32 bits, for otherwise 0x100000000 would pass as
    // level 0.
    if (level >= SyncLevel::Count)
        throw NuvioErrorException(E_unknown_sync_level, "syncLevel must be in the range [0, 3]");
    return static_cast<std::uint32_t>(level);
}

// Serves requests and releases alike; the member function passed in decides which. Level 0 has no
// users to count, so it changes nothing. Debuggers are told only if the level in force is another
// one afterwards, which spares them a refresh when one of several users comes or goes without
// effect. Must be called within inSimulation(), as both callers do.
CoreNuvio::Value CoreNuvio::changeSyncLevel(std::uint32_t level, void (SyncLevel::*change)(std::uint32_t))
{
    SyncLevel &levels = core.getState().syncLevel;
    const std::uint32_t before = levels.get();
    if (level != SyncLevel::Off)
        (levels.*change)(level);
    if (levels.get() != before)
        refresh(ParametersChanged);
    return {};
}

CoreNuvio::Value CoreNuvio::requestSyncLevel(const Arguments &arguments)
{
    return inSimulation([this, level = syncLevelOf(arguments)] {
        return changeSyncLevel(level, &SyncLevel::addUser);
    });
}

CoreNuvio::Value CoreNuvio::releaseSyncLevel(const Arguments &arguments)
{
    return inSimulation([this, level = syncLevelOf(arguments)] {
        return changeSyncLevel(level, &SyncLevel::removeUser);
    });
}

CoreNuvio::Value CoreNuvio::getSyncLevel(const Arguments &)
{
    return inSimulation([this] {
        const SyncLevel &level = core.getState().syncLevel;
        // The counts are copied into the answer while still in the simulation.
        return Value::Object{{"syncLevel", level.get()}, {"counts", Value::Words(level.getUsers().begin(), level.getUsers().end())}};
    });
}

// --- Programs

namespace {

// 1 GiB, the limit for raw files and for data that is pulled from a caller. It keeps a wrong size
// from claiming all memory, and sizes up to it fit the 32-bit count in writeImage().
constexpr std::uint64_t largestImage = 1 << 30;

// Turns the name of an instruction set into its number, and refuses unknown names so that the
// disassembler is never started with them.
CoreDisassembler::Mode disassemblyMode(const CoreDisassembler &disassembler, const NuvioArguments &arguments)
{
    const CoreDisassembler::Mode mode = disassembler.modeNumber(arguments.get<std::string>("mode"));
    if (mode == CoreDisassembler::Unknown)
        throw NuvioErrorException(E_unknown_disassembly_mode, "mode is not supported");
    return mode;
}

NuvioValue disassemblyLine(std::uint64_t address, const std::string &opcode, const std::string &text)
{
    return NuvioValue::Object{{"addr", address}, {"opcode", opcode}, {"disass", text}};
}

}

CoreNuvio::Value CoreNuvio::getDisassemblyModes(const Arguments &)
{
    Value::Array modes;
    for (const auto &mode : disassembler.getModes())
        modes.push_back(Value::Object{{"name", mode.name}, {"description", mode.description}});
    return modes;
}

CoreNuvio::Value CoreNuvio::getCurrentDisassemblyMode(const Arguments &)
{
    return inSimulation([this] { return disassembler.modeName(disassembler.getCurrentMode()); });
}

// Gives up to count lines and a closing one without text. Two instructions of four bytes from
// 0x1000 give lines for 0x1000 and 0x1004, and a last one with 0x1008, from where the client can
// ask again. If maxAddr lies below the start, the closing line is the only one.
CoreNuvio::Value CoreNuvio::getDisassembly(const Arguments &arguments)
{
    spaceOf(arguments); // the space must exist, but instructions are always read from the one in which the core executes
    std::uint64_t next = addressIn(arguments, "address must be within [minAddr...maxAddr]");
    constexpr std::uint64_t most = 10'000, noLimit = ~std::uint64_t{0}; // the answer's last line only has the address to go on from
    // A missing maxAddr becomes the largest number. The same number given by a client also means
    // no limit, and is therefore exempt from the check against the end of the space.
    const std::uint64_t count = std::min(arguments.get("count"), most), last = arguments.find<std::uint64_t>("maxAddr").value_or(noLimit);
    // Indexing is allowed here because spaceOf() has already checked the space.
    const std::uint64_t lastOfSpace = spaces[arguments.get("spaceId")].maxAddress;
    if (count == 0)
        throw NuvioErrorException(E_data_size_error, "Count must be non-zero");
    if (last > lastOfSpace && last != noLimit)
        throw NuvioErrorException(E_address_out_of_range, "maxAddr must be within [minAddr...maxAddr]");
    const CoreDisassembler::Mode mode = disassemblyMode(disassembler, arguments);
    Value::Array lines;
    inSimulation([&] {
        disassembler.startOver();
        while (lines.size() < count && next <= last) {
            const std::uint64_t start = next;
            std::string opcode, text;
            // Moves next on to the following instruction, which is why start was kept.
            const CoreDisassembler::Status status = disassembler.disassemble(next, opcode, text, mode);
            if (status != CoreDisassembler::Status::Done)
                throw NuvioErrorException(status == CoreDisassembler::Status::UnknownMode ? E_unknown_disassembly_mode : E_unaligned_access, "Failed to get the disassembly");
            lines.push_back(disassemblyLine(start, opcode, text));
            // In a space that ends at 0xFFFFFFFF, the instruction at 0xFFFFFFFC leads to
            // 0x100000000, which is beyond it. In a full 64-bit space the address wraps to 0
            // instead, and the first test catches that. The closing line then repeats the address
            // of the last instruction, which is still a valid one.
            if (next <= start || next > lastOfSpace) { // the end of the space
                next = start;
                break;
            }
        }
        return Value();
    });
    lines.push_back(disassemblyLine(next, "", ""));
    return lines;
}

CoreNuvio::Value CoreNuvio::disassembleOpcode(const Arguments &arguments)
{
    std::uint64_t address = arguments.get("address");
    const auto words = arguments.get<Value::Words>("opcode");
    const CoreDisassembler::Mode mode = disassemblyMode(disassembler, arguments);
    const std::string failure = "Failed to get the current opcode disassembly";
    // The opcode comes as a list of 64-bit words, but has to be a single one that fits 32 bits, so
    // that the cast below loses nothing.
    if (words.size() != 1 || words[0] > ~std::uint32_t{0})
        throw NuvioErrorException(E_data_size_error, failure);
    return inSimulation([&] {
        disassembler.startOver();
        std::string opcode, text;
        if (disassembler.disassemble(address, opcode, text, mode, static_cast<std::uint32_t>(words[0])) != CoreDisassembler::Status::Done)
            throw NuvioErrorException(E_unknown_disassembly_mode, failure);
        return disassemblyLine(address, opcode, text);
    });
}

// Tells raw bytes for an address from a program that brings its own addresses. One of the two
// arguments without the other is an error, so after true both can be fetched without another
// check.
bool CoreNuvio::isRaw(const Arguments &arguments)
{
    const bool hasAddress = arguments.find<std::uint64_t>("rawAddr").has_value();
    if (hasAddress != arguments.find<std::uint64_t>("rawSpaceId").has_value())
        throw NuvioErrorException(E_missing_mandatory_argument, "Both rawAddr and rawSpaceId must be specified");
    return hasAddress;
}

CoreNuvio::Value CoreNuvio::loadImageFile(const Arguments &arguments)
{
    const auto path = arguments.get<std::string>("path");
    const std::string failure = "Failed to load image from file '" + path + "'";
    // Without an address the target has to recognize the file as a program. It is listed only once
    // it has been loaded.
    if (!isRaw(arguments)) {
        if (path.empty() || target.inSimulation([&] { return target.loadProgram(path.c_str()); }) != OskiStatusOk)
            throw NuvioErrorException(E_error_opening_file, failure);
        noteImage(arguments, true);
        return {};
    }
    std::string bytes;
    try {
        RawFileInterface file(path);
        const std::uint64_t size = getFileSize(file);
        // Tested before the memory for the bytes is claimed.
        if (size > largestImage)
            throw NuvioErrorException(E_data_size_error, failure + ": it is too large");
        bytes.resize(size);
        readChecked(bytes.data(), size, file);
    } catch (const std::runtime_error &) {
        throw NuvioErrorException(E_error_opening_file, failure);
    }
    writeImage(arguments, bytes, true);
    return {};
}

CoreNuvio::Value CoreNuvio::loadImageData(const Arguments &arguments)
{
    const auto words = arguments.get<Value::Words>("data");
    const std::uint64_t size = arguments.get("size");
    // Written this way because size + 7 would wrap for sizes near 2^64 and let an empty list pass.
    // 13 bytes need two words. The check also keeps the string below from reading beyond the
    // words.
    if (words.size() != size / 8 + (size % 8 != 0))
        throw NuvioErrorException(E_data_size_error, "The length of data is always floor((size+7)/8)");
    writeImage(arguments, std::string(reinterpret_cast<const char *>(words.data()), size), false);
    return {};
}

// Asks the caller for one piece after another until one is shorter than asked for. 2.5 MiB come as
// 1, 1 and 0.5 MiB; exactly 1 MiB needs a second request, which is answered with size 0. The calls
// back to the client are made outside inSimulation().
CoreNuvio::Value CoreNuvio::pullImageData(const Arguments &arguments)
{
    constexpr std::uint64_t piece = 1 << 20;
    const std::uint64_t tag = arguments.get("tag");
    const auto read = [&](std::uint64_t position, std::uint64_t size, bool isEnd) {
        Value::Object request{{"tag", tag}, {"position", position}, {"size", size}};
        if (isEnd)
            request.push_back({"end", true});
        return instance.call(arguments.caller, "image_loadDataRead", std::move(request));
    };
    std::string bytes;
    try {
        // Starts as if a full piece had come, so that the first request is made.
        for (std::uint64_t got = piece; got == piece;) {
            const Arguments answer(read(bytes.size(), piece, false), 0);
            const auto words = answer.get<Value::Words>("data");
            got = answer.get("size");
            // The answer comes from the client, so its size must not exceed what was asked for,
            // the words that came with it, or the room left for the image.
            if (got > piece || got > words.size() * 8 || bytes.size() + got > largestImage)
                throw NuvioErrorException(E_data_size_error);
            bytes.append(reinterpret_cast<const char *>(words.data()), got);
        }
        // Tells the caller that no more requests follow; the answer isn't looked at.
        read(0, 0, true);
    } catch (const NuvioErrorException &error) {
        // Keeps the code of the error, but replaces its text.
        throw NuvioErrorException(error.code, "Failed to pull data from the caller");
    }
    writeImage(arguments, bytes, false);
    return {};
}

void CoreNuvio::writeImage(const Arguments &arguments, const std::string &bytes, bool isFileHere)
{
    // Data without an address would have to be a program, and those are loaded from files only.
    if (!isRaw(arguments))
        throw NuvioErrorException(E_not_implemented, "Failed to load image from data");
    const OskiAddress_t start{0, spaceOf(arguments, "rawSpaceId"), arguments.get("rawAddr")};
    // Listed before it is written, so the image appears in getImages() whatever comes of the
    // write. Empty data is listed as well, but causes no write.
    noteImage(arguments, isFileHere);
    std::uint32_t done = 0;
    if (!bytes.empty() && target.OskiMemWrite(start, bytes.size(), 1, reinterpret_cast<const std::uint8_t *>(bytes.data()), &done) != OskiStatusOk)
        throw NuvioErrorException(E_data_size_error, "Failed to write all the data in memory");
}

void CoreNuvio::noteImage(const Arguments &arguments, bool isFileHere)
{
    Value::Object image{{"path", arguments.find<std::string>("path").value_or("")}, {"instanceSideFile", isFileHere}, {"instId", arguments.caller}};
    // The address and space appear only for images that were loaded with them.
    for (const char *place : {"rawAddr", "rawSpaceId"})
        if (const auto value = arguments.find<std::uint64_t>(place))
            image.push_back({place, *value});
    // Locked just for the list, after the entry has been built.
    const std::lock_guard guard(imageLock);
    images.push_back(std::move(image));
}

CoreNuvio::Value CoreNuvio::getImages(const Arguments &)
{
    const std::lock_guard guard(imageLock);
    // The copy for the client is made before the guard is released.
    return images;
}

CoreNuvio::Value CoreNuvio::forgetImages(const Arguments &)
{
    const std::lock_guard guard(imageLock);
    return images.clear(), Value();
}

// Saving and restoring differ only in the member function passed in. The streams live on this
// stack, which suffices because inSimulation() returns after the operation has ended. A failure is
// reported by false, which the callers turn into their own errors.
bool CoreNuvio::transferCheckpoint(const Arguments &arguments, bool (cp::CheckpointInterface::*operation)(cp::StreamInterface *))
{
    auto &checkpoint = dynamic_cast<cp::CheckpointInterface &>(*target.ObtainInterface("CheckpointInterface0", 0, nullptr));
    wenx::WenxStreamInterface streams(arguments.get<std::string>("checkpointDir"), target.getInstanceName());
    return inSimulation([&] { return (checkpoint.*operation)(&streams); }).as<bool>();
}

CoreNuvio::Value CoreNuvio::saveCheckpoint(const Arguments &arguments)
{
    if (!transferCheckpoint(arguments, &cp::CheckpointInterface::save))
        throw NuvioErrorException(E_error_saving_checkpoint, "Failed to save checkpoint");
    return {};
}

CoreNuvio::Value CoreNuvio::restoreCheckpoint(const Arguments &arguments)
{
    if (!transferCheckpoint(arguments, &cp::CheckpointInterface::restore))
        throw NuvioErrorException(E_error_restoring_checkpoint, "Failed to restore checkpoint");
    // Memory and registers have been replaced as a whole, so debuggers are told to read both
    // again. A failed restore has thrown before this.
    return inSimulation([this] { return target.NotifyRefresh(MemoryWritten | RegistersWritten), Value(); });
}
