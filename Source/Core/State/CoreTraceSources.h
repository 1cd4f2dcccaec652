#pragma once

#include "Framework/EventSource.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>

class CoreFeatures;
namespace kq {
class ComponentTrace;
}

// The events that a core reports. The table in CoreTraceSources.cpp describes each to trace tools, in an order of its own.
enum class CoreTrace : std::uint8_t {
    InstStart, InstEnd, InstStraddle, ExceptionStart, ExceptionEnd, ExceptionRaise, CryptoSpec, BraDirFail, BraRet, SimdInstSpec, Isb, CcFail, CcPass, CcFailUnc, CcPassUnc,
    PreCoreLoad, PreCoreStore, UnalignedAccess, SuboptimalAccess,
    CoreRegs, CoreLoads, CoreStores, MemtagLoads, MemtagStores, MemtagLoadInst, MemtagStoreInst, NestedLoads, NestedStores,
    MemoryReads, MemoryWrites, LoadedRegisters, StoredRange, TagStoredRange,
    Periodic, SoftwareStep, ExtBusEvent, Sync, ContextSync,
    BraDir, BraIndir, Waypoint, BranchMispredict, PmuCounterOverflow, PmuSwinc, TtbrWrite, BrbFiltrate, BraIndirCcFail, BraRetCcFail, ExceptionReturnPrebranch, ExceptionReturn, Inst,
    DovoSRegs, DovoDRegs, DovoQRegs, DovoSysRegs, // registers of floating point and vectors
    FpState, DebugPrintf,
    SemihostingPrecall, SemihostingCall, Hlt,
    RunState, WfiStart, WfiEnd, WfiWakeup, WfiIgnored, WfeStart, WfeEnd, WfeIgnored, WfeEventRegister,
    Syscall, SysregUpdate32, SysregUpdate64, StartCompile, EndCompile, CompileInst, CompileBlockStart, CompileBlockEnd, CodeCacheMaint,
    RecursiveBranch, RecursiveException,
    PreloadData, PreloadInstruction, Prefetch, ZeroedBlock, TaggedBlock, AtomicStart, AtomicEnd,

    // Only on cores with exception levels
    Exception, Cpsr, Spsr, ModeChange, Signal, IrqTaken, FiqTaken, WhyIllegalState, WhyBranchTarget, CoreRegs64, Esb,

    // Only on cores of the M profile, whose source Exception has other fields
    ExceptionEntry, ExceptionVectorFetch, LockupEntry, LockupExit,
    Count
};

// A source whose events come from translated code: when its subscriptions change, all code is translated again.
class TranslatedTraceSource : public kq::EventSourceBase {
public:
    TranslatedTraceSource(const char *name, const char *description, std::function<void()> requestCodeCacheFlush)
        : EventSourceBase(name, description)
        , requestCodeCacheFlush(std::move(requestCodeCacheFlush))
    {
    }

protected:
    void subscriptionsChanged() override { requestCodeCacheFlush(); }

private:
    std::function<void()> requestCodeCacheFlush;
};

// The trace sources of a core. There are none for what the core doesn't implement.
class CoreTraceSources {
public:
    CoreTraceSources(const CoreFeatures &features, const std::function<void()> &requestCodeCacheFlush);

    kq::EventSourceBase *operator[](CoreTrace id) const { return sources[static_cast<unsigned>(id)].get(); }
    bool isActive(CoreTrace id) const { return (isSubscribed(id) || isObserved(id)) && !muted && (*this)[id]; }

    template <class... Ids>
    bool isAnyActive(Ids... ids) const
    {
        return ((isSubscribed(ids) | ...) || observer) && (isActive(ids) || ...);
    }

    bool isAnySubscribed() const;

    // Reports an event. Cores call this all the time, mostly without a listener: so only that check is inlined.
    template <class... Values>
    [[gnu::always_inline]] void fire(CoreTrace id, const Values &...values) const
    {
        if (isSubscribed(id) || observer) [[unlikely]]
            report(id, values...);
    }
    // Receives events without a subscription, for which all code would be translated again: only code that is translated while the observer
    // is set reports to it. This is for looking at single instructions.
    class Observer {
    public:
        explicit Observer(std::initializer_list<CoreTrace> ids)
        {
            for (const CoreTrace id : ids)
                wanted.set(static_cast<std::size_t>(id));
        }
        std::bitset<static_cast<std::size_t>(CoreTrace::Count)> wanted;
        virtual void reported(CoreTrace id, kq::TraceValues values) = 0;

    protected:
        ~Observer() = default;
    };
    Observer *observer = nullptr;
    bool isObserved(CoreTrace id) const { return observer && observer->wanted[static_cast<std::size_t>(id)]; }

    // While such an object lives, nothing is reported.
    class Silence {
    public:
        explicit Silence(CoreTraceSources &traces)
            : muted(traces.muted)
        {
            muted = true;
        }
        ~Silence() { muted = false; }
        Silence(const Silence &) = delete;
        Silence &operator=(const Silence &) = delete;

    private:
        bool &muted;
    };
    bool areSilent() const { return muted; }

    // For tools that want the current values of a source's registers: calls "report" for each register, as if it had just changed. False if
    // the values aren't known now.
    using Report = std::function<void(kq::TraceValues)>;
    std::function<bool(CoreTrace id, const Report &report)> describeRegisters;

    // Called between instructions when a tool begins to listen to counter overflows: the core then ends its turns where a counter may overflow.
    // Without listeners, it may notice overflows late.
    std::function<void()> onOverflowListeners;

    // The registry refers to the sources: this object must outlive its use.
    void publish(kq::ComponentTrace &registry);

private:
    bool isSubscribed(CoreTrace id) const { return subscribed[static_cast<unsigned>(id)]; }
    template <class... Values>
    [[gnu::noinline]] void report(CoreTrace id, Values... values) const
    {
        kq::EventSourceBase *const source = (*this)[id];
        if (!source || muted)
            return;
        source->fire(values...);
        if (isObserved(id))
            observer->reported(id, {kq::TraceValue(values)...});
    }

    std::array<std::unique_ptr<kq::EventSourceBase>, static_cast<unsigned>(CoreTrace::Count)> sources;
    std::array<std::uint8_t, static_cast<unsigned>(CoreTrace::Count)> subscribed{}; // apart from the sources, in few cache lines: cores read this all the time
    bool muted = false;
};
