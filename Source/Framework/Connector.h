#pragma once

#include "Framework/ConnectorBase.h"

#include <type_traits>

namespace kq {

// The typed side of a connector. Calling it costs one indirect call while exactly one implementation is reached.
//
//     signal.setValue.addBehaviour<&Core::onReset>(this);                 // void Core::onReset(Signal::State)
//     irq[3].setValue.addOwnedBehaviour<&Core::onInterrupt>(this, 3);     // void Core::onInterrupt(uint32_t, Signal::State)
//     signal.setValue(Signal::Set);
//
// Instead of a member function, a function can be bound whose first parameter is the owner's pointer.
template<class Signature, class Shape>
class TypedConnector;

template<class Result, class... Arguments, class Shape>
class TypedConnector<Result(Arguments...), Shape> : public Shape {
public:
    // Several implementations are called in turn; the result is the last one's. Without any, the call is reported
    // and answered with a zero value.
    Result operator()(Arguments... arguments)
    {
        return call(this->target, static_cast<Arguments &&>(arguments)...);
    }

    template<auto Function, class Owner>
    void addBehaviour(Owner *owner) { Shape::addBehaviour(bind<Function>(owner)); }
    template<auto Function, class Owner>
    void removeBehaviour(Owner *owner) { Shape::removeBehaviour(bind<Function>(owner)); }

    // Called only by calls on this connector, and only while nothing is bound on any joined one.
    template<auto Function, class Owner>
    void addDefaultBehaviour(Owner *owner) { Shape::addDefaultBehaviour(bind<Function>(owner)); }

    // The function receives the index before the call's arguments.
    template<auto Function, class Owner>
    void addOwnedBehaviour(Owner *owner, std::uint32_t index) { Shape::addOwnedBehaviour(bind<Function>(owner, index)); }
    template<auto Function, class Owner>
    void removeOwnedBehaviour(Owner *owner, std::uint32_t index) { Shape::removeOwnedBehaviour(bind<Function>(owner, index)); }

protected:
    template<class... ShapeArguments>
    explicit TypedConnector(ShapeArguments... arguments) : Shape(dispatcher, arguments...) {}

private:
    using Function = Result(void *, Arguments...);

    static Callable::Function *untyped(Function *function) { return reinterpret_cast<Callable::Function *>(function); }

    static Result call(const Callable &callable, Arguments... arguments)
    {
        return reinterpret_cast<Function *>(callable.function)(callable.object, static_cast<Arguments &&>(arguments)...);
    }

    template<auto Function, class Owner, class... Rest>
    static Result invoke(Owner *owner, Rest &&...rest)
    {
        if constexpr (std::is_member_function_pointer_v<decltype(Function)>)
            return (owner->*Function)(static_cast<Rest &&>(rest)...);
        else
            return Function(owner, static_cast<Rest &&>(rest)...);
    }

    template<auto Function, class Owner>
    static Callable bind(Owner *owner)
    {
        return {const_cast<std::remove_const_t<Owner> *>(owner), untyped([](void *object, Arguments... arguments) -> Result {
            return invoke<Function>(static_cast<Owner *>(object), static_cast<Arguments &&>(arguments)...);
        })};
    }

    template<auto Function, class Owner>
    static typename Shape::IndexedBehaviour bind(Owner *owner, std::uint32_t index)
    {
        return {owner, index, untyped([](void *object, Arguments... arguments) -> Result {
            auto *behaviour = static_cast<typename Shape::IndexedBehaviour *>(object);
            return invoke<Function>(static_cast<Owner *>(behaviour->owner), behaviour->index,
                                        static_cast<Arguments &&>(arguments)...);
        })};
    }

    static Result refreshAndCall(void *object, Arguments... arguments)
    {
        auto *connector = static_cast<TypedConnector *>(object);
        connector->refreshCallTarget();
        return call(connector->target, static_cast<Arguments &&>(arguments)...);
    }

    static Result callEach(void *object, Arguments... arguments)
    {
        auto &connector = *static_cast<TypedConnector *>(object);
        const std::size_t count = connector.called->size();
        // A copy, since implementations may change the list. It is on the stack because destructors make calls, too, which mustn't need
        // memory.
        auto *const callables = static_cast<Callable *>(__builtin_alloca(count * sizeof(Callable)));
        connector.copyCalled(callables);
        std::size_t i = 0;
        if constexpr (std::is_void_v<Result>) {
            do
                call(callables[i], arguments...);
            while ((i = connector.findStillCalled(callables, i + 1, count)) < count);
        } else {
            Result last = Result();
            do
                last = call(callables[i], arguments...);
            while ((i = connector.findStillCalled(callables, i + 1, count)) < count);
            return last;
        }
    }

    static Result callUndefined(void *object, Arguments...)
    {
        static_cast<TypedConnector *>(object)->reportUndefinedBehaviour();
        return Result();
    }

    static Callable::Function *dispatcher(typename Shape::Dispatch dispatch)
    {
        switch (dispatch) {
        case Shape::Dispatch::RefreshAndCall: return untyped(refreshAndCall);
        case Shape::Dispatch::CallEach: return untyped(callEach);
        default: return untyped(callUndefined);
        }
    }
};

// A behaviour that the port's owner implements, such as "reset". The connectors that were connected to this one call it.
template<class Signature>
class SlaveConnector : public TypedConnector<Signature, DirectedConnectorBase> {
public:
    SlaveConnector() : TypedConnector<Signature, DirectedConnectorBase>(DirectedConnectorBase::Direction::Slave) {}
    std::unique_ptr<ConnectorBase> clone() const override
    {
        auto copy = std::make_unique<SlaveConnector>();
        copy->setLocal(this->isLocal());
        return copy;
    }
};

// A behaviour that the port's owner calls, such as "message". The connectors that were connected to this one implement it.
template<class Signature>
class MasterConnector : public TypedConnector<Signature, DirectedConnectorBase> {
public:
    MasterConnector() : TypedConnector<Signature, DirectedConnectorBase>(DirectedConnectorBase::Direction::Master) {}
    std::unique_ptr<ConnectorBase> clone() const override
    {
        auto copy = std::make_unique<MasterConnector>();
        copy->setLocal(this->isLocal());
        return copy;
    }
};

// A behaviour that either side may call, such as the level of a wire.
template<class Signature>
class PeerConnector : public TypedConnector<Signature, PeerConnectorBase> {
public:
    std::unique_ptr<ConnectorBase> clone() const override { return std::make_unique<PeerConnector>(); }
};

extern template class TypedConnector<void(), PeerConnectorBase>;
extern template class TypedConnector<void(), DirectedConnectorBase>;

} // namespace kq
