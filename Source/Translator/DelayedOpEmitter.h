#pragma once

#include "HostCode/CGLabel.h"
#include "Translator/OpEmitter.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <new>
#include <tuple>
#include <utility>
#include <vector>

// An operation that a decoder has queued, with its arguments. The code generator only gets it when the whole instruction is decoded: until
// then, decode modifiers can change it.
class DelayedOpEmission {
public:
    virtual void emit(OpEmitter &emitter) = 0;
    virtual void replace(Reg from, Reg to) = 0; // replaces a register in all operands except addresses

    // The arguments, which can be changed, if this is the given operation; otherwise null:
    //     if (auto *arguments = emission.argumentsOf<&OpEmitter::multiply>()) ...
    template <auto Operation> auto *argumentsOf();

    DelayedOpEmission *next = nullptr;

protected:
    ~DelayedOpEmission() = default; // never called: the arena just reuses the memory
};

inline void replaceRegister(Reg &reg, Reg from, Reg to) { reg = reg == from ? to : reg; }
inline void replaceRegister(ShifterOperand &operand, Reg from, Reg to)
{
    replaceRegister(operand.rm, from, to);
    replaceRegister(operand.rs, from, to);
}
inline void replaceRegister(const auto &, Reg, Reg) {}

template <auto Operation> class DelayedOpEmissionImpl;

template <class... Parameters, void (OpEmitter::*Operation)(Parameters...)>
class DelayedOpEmissionImpl<Operation> final : public DelayedOpEmission {
public:
    template <class... Arguments>
    explicit DelayedOpEmissionImpl(Arguments &&...values) : arguments(std::forward<Arguments>(values)...) {}

    void emit(OpEmitter &emitter) override
    {
        std::apply([&](auto &...values) { (emitter.*Operation)(values...); }, arguments);
    }
    void replace(Reg from, Reg to) override
    {
        std::apply([&](auto &...values) { (replaceRegister(values, from, to), ...); }, arguments);
    }

    std::tuple<Parameters...> arguments;
};

template <auto Operation> auto *DelayedOpEmission::argumentsOf()
{
    auto *emission = dynamic_cast<DelayedOpEmissionImpl<Operation> *>(this);
    return emission ? &emission->arguments : nullptr;
}

// Memory for the operations and labels of one instruction at a time. The next instruction reuses it.
class DecoderArena {
public:
    template <class Emission, class... Arguments> Emission *make(Arguments &&...arguments)
    {
        static_assert(alignof(Emission) <= alignment);
        return new (allocate((sizeof(Emission) + alignment - 1) & ~(alignment - 1))) Emission(std::forward<Arguments>(arguments)...);
    }
    void clear()
    {
        used = 0;
        if (!overflow.empty())
            releaseOverflow();
    }

    CGLabel &makeLabel() { return labels.emplace_back(); }
    // Labels are kept until the translation ends, since code may still refer to one that isn't bound.
    void clearLabels() { labels.clear(); }

private:
    void *allocate(std::size_t size)
    {
        if (size > sizeof buffer - used)
            return allocateElsewhere(size);
        return buffer + std::exchange(used, used + size);
    }
    void *allocateElsewhere(std::size_t size);
    void releaseOverflow();

    static constexpr std::size_t alignment = alignof(std::max_align_t);
    alignas(alignment) std::byte buffer[8192];
    std::size_t used = 0;
    std::vector<std::unique_ptr<std::byte[]>> overflow;
    std::deque<CGLabel> labels;
};

// Operations that stay together in the instruction's code.
class OpGroup {
public:
    explicit OpGroup(DecoderArena &arena) : arena(arena) {}

    template <auto Operation, class... Arguments> void add(Arguments &&...arguments)
    {
        append(arena.make<DelayedOpEmissionImpl<Operation>>(std::forward<Arguments>(arguments)...));
    }
    bool empty() const { return !head; }
    DelayedOpEmission *first() const { return head; }
    void clearOperations() { head = nullptr; }

    // A label at the beginning of the group's code.
    CGLabel &entryLabel() { return *(label ? label : label = &arena.makeLabel()); }

    template <class Visit> void forEach(Visit &&visit)
    {
        for (DelayedOpEmission *emission = head; emission; emission = emission->next)
            visit(*emission);
    }

private:
    friend class DelayedOpEmitter;

    void append(DelayedOpEmission *emission)
    {
        (head ? last->next : head) = emission;
        last = emission;
    }
    void emit(OpEmitter &emitter)
    {
        if (label && !label->isBound())
            emitter.placeLabel(*label);
        if (head)
            emitOperations(emitter);
    }
    void emitOperations(OpEmitter &emitter);
    void reset() { head = nullptr, label = nullptr; }

    DecoderArena &arena;
    DelayedOpEmission *head = nullptr;
    CGLabel *label = nullptr;
    DelayedOpEmission *last = nullptr; // only valid if head isn't null
};

// The operations of the instruction that is being decoded, in groups. emitInstruction() passes them to the code generator, in an order that
// depends on the core.
class DelayedOpEmitter {
public:
    // Which comes first: the test of the instruction's condition, or the checks whether it traps.
    enum Order : std::uint32_t {
        ConditionFirst,
        ChecksFirst,
        ConditionFirstTrapsReported, // traps are reported even if the condition fails
        ChecksFirstTrapsTaken,       // traps are taken even if the condition fails
    };

    void reset()
    {
        check.reset();
        condition.reset();
        main.reset();
        skip.reset();
        epilogue.reset();
        checksBeforeCondition = conditionBeforeChecks = false;
        arena.clear();
    }
    void emitInstruction(OpEmitter &emitter, std::uint32_t order)
    {
        if (!condition.empty())
            return emitConditionalInstruction(emitter, order);
        check.emit(emitter);
        main.emit(emitter);
        skip.clearOperations(); // its label stays, since branches may lead there
        skip.emit(emitter);
        epilogue.emit(emitter);
    }

    // Visits all operations, in the order that modifiers expect.
    template <class Visit> void forEach(Visit &&visit)
    {
        for (OpGroup *group : {&condition, &check, &main, &skip, &epilogue})
            group->forEach(visit);
    }

    DecoderArena arena;
    OpGroup check{arena};     // may raise an exception before the instruction does anything
    OpGroup condition{arena}; // jumps to the skip group when the instruction doesn't execute
    OpGroup main{arena}; // what the instruction does
    OpGroup skip{arena}; // in place of main, if the condition fails
    OpGroup epilogue{arena}; // follows in both cases

    // Set by modifiers, for this instruction only.
    bool checksBeforeCondition = false;
    bool conditionBeforeChecks = false;

private:
    void emitConditionalInstruction(OpEmitter &emitter, std::uint32_t order);
};
