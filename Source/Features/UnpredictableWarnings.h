#pragma once

#include "Framework/EventSource.h"

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <span>
#include <vector>

// One UNPREDICTABLE case that a decoder found in an instruction.
struct DecodeCaseReport {
    std::uint32_t kind;   // the case's code
    std::uint32_t value1; // a field of the instruction, or a value
    std::uint32_t value2; // a second field
    std::uint64_t value3; // a value, for example a mode number

    bool operator==(const DecodeCaseReport &) const = default;
};

// Behaviour of software that the architecture leaves open, and of which trace tools are warned.
enum class UnpredictableWarning : std::uint8_t {
    DecodeFixedBits, DecodeInItBlock, DecodeNotLastInItBlock, DecodeConditionNotAlways, DecodePcOperand,
    DecodeR13Operand, DecodeRegisterMismatch, DecodeRegisterOverlap, DecodeInvalidValue, DecodeInvalidFields,
    DecodeNoRegisters, DecodeBaseInList, DecodeFractionBits, DecodeRegisterRange, DecodeTooManyRegisters,
    DecodeContradictoryCps, DecodeZeroConstant, DecodeConditionalSmc, DecodeInDebugState, DecodeOther,
    UserRegistersInUserMode, ProfilingBarrierInDebugState,
    BranchFromKestrix, DecodeFieldMismatch, DecodeWrongState, DecodeUnallocatedHint, DecodeR13InList,
    DecodeHighRegister, InstructionWrapsAround, PcFromUnalignedAddress, ReservedItState, TagCheckOfSpeculativeLoad,
    UndefinedWithoutCondition, DecodeContinuation, DecodeUnalignedPc,

    AccessWrapsAround, ExclusiveToNonNormal, ExclusiveToNonWriteback, UnalignedToDevice, UnalignedToStronglyOrdered,
    ExecuteFromDevice, ContiguousBitError, ContiguousBitCheckAbort, CacheLevelOutOfRange, CacheLevelUnimplemented,
    DefaultCacheableMmuOn, DefaultCacheableMmuOff, InvalidGranule, TaggedMemoryNotSupported, ReservedMemoryAttribute,
    ReservedMemoryType, TableBaseBitsNotZero, InputSizeOutOfRange, StartLevelMismatch,
    BackgroundPermissions, AtomicToUnsupported, UpdateOfUnsupported, TaggedMemoryNotShared, UncachedShareability,
    UnalignedAtomicToDevice,

    IllegalMode, IllegalReturnStateMode, NonSecureWhileTrappingGeneral, EventCounterOutOfRange,

    CrossesPages, CrossesPagesWithFault, CrossesPagesWithFaults, CrossesMemoryTypes,

    WatchpointMaskReserved, WatchpointMaskAndBytes, WatchpointBytesApart, WatchpointMaskedAddress,
    WatchpointHalfDoubleword, ReservedPointState, BreakpointWithinInstruction, StepWhileEnabled,
    ReentrantVectorCatch, ChannelFlowIgnored, MemoryReadUnaligned, MemoryWriteUnaligned, RestartUnaligned, RestartUnknown, ReturnUnknown,
    MaintenanceMatchesWatchpoint, DebugAccessDuringReset, ReturnBeforeStep, ExceptionCatch,
    BreakpointAtCaughtVector, BreakpointWithinT32, VectorCatchWithinT32, WatchpointAddress,

    CoprocessorControlMismatch, CoprocessorControlReserved, BankedRegisterAccess, GuestsWithoutCounters,
    BranchUnaligned,
    ReturnStateInconsistent, ReturnInstruction, UnsupportedRegisterAccess, UserRuvuAccess,
    VirtualizationFromSecure,

    DebugRegisterRead, DebugRegisterWrite, UnknownRegion, ResetControlKey, ResetControlPriorities,
    ClearActiveWhileRunning, ResetAndSystemReset, ResetWhileRunning, MonitorStepAbovePriority, PriorityOfActive,
    ReturnCodeReserved, FrameUnaligned, HaltingControlChange, PendingAndClear, PendingAbovePriority,
    SequentialSecurityChange, OptionalStackLimit, LazyStateOnDerivedException, StackSelection,
    Count
};

// Has a trace source for each warning. Code that meets the case calls note() with the values of the source's fields, in their order.
class UnpredictableWarnings {
public:
    // Adds the sources to the registry; before, nothing is reported. All cores have all sources, even for cases that they can't meet.
    // Translated code doesn't report cases that no tool follows: when that changes, it has to be translated again.
    void publish(kq::ComponentTrace &registry, const std::function<void()> &requestCodeCacheFlush);

    template <class... Values>
    void note(UnpredictableWarning warning, const Values &...values) const
    {
        if (kq::EventSourceBase *const source = sources[static_cast<std::size_t>(warning)])
            source->fire(values...);
    }
    // To be asked before a case that takes time to detect.
    bool isWatched(UnpredictableWarning warning) const
    {
        kq::EventSourceBase *const source = sources[static_cast<std::size_t>(warning)];
        return source && source->isActive();
    }
    // The cases that a decoder has found in one instruction. Translated code notes them each time that it executes the instruction. keep()
    // returns null if no tool follows them.
    using DecodeCases = std::vector<DecodeCaseReport>;
    const DecodeCases *keep(std::span<const DecodeCaseReport> cases);
    void note(const DecodeCases &cases) const;

    // Also reports behaviour that is only unpredictable before version 8.
    bool includesVersion7 = true;

private:
    static UnpredictableWarning warningOf(const DecodeCaseReport &report);

    std::deque<DecodeCases> kept; // translated code refers to these
    std::array<kq::EventSourceBase *, static_cast<std::size_t>(UnpredictableWarning::Count)> sources{};
};
