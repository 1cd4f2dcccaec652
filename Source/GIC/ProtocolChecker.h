#pragma once

#include "Core/Interrupts/Comms.h"
#include "Core/Interrupts/Interrupt.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/EventSource.h"

#include <array>
#include <initializer_list>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// Sits between a redistributor ("gicv3_comms") and a core's CPU interface ("cpu_comms"), passes all messages on, and reports
// violations of the protocol to trace tools.
class ProtocolChecker final : public kq::Component {
public:
    // The number stands for the core in warnings. Without checks, messages are only passed on.
    ProtocolChecker(const std::string &instanceName, kq::SimulationContext *context, unsigned number, bool checks);

    void serialize(cp::SerializationInterface &serializer);

private:
    using Ids = std::vector<std::uint32_t>; // the oldest first
    // Answers that one side has to send before the other may go on
    enum Answer { ToClear, ToVirtualClear, ToQuiesce, ToDownstreamWrite, ToSGI, ToDeactivate, answerCount };
    struct Awaited {
        const char *name;
        bool isPending = false;
        std::uint32_t id = none; // only for ToClear and ToVirtualClear: the offered interrupt that the controller withdraws
    };
    // Gives the checks access to the fields of a message.
    class Message;

    void checkDownstream(std::uint8_t length, const std::uint8_t *bytes);
    void checkUpstream(std::uint8_t length, const std::uint8_t *bytes);
    void relayMasterId(std::uint32_t id);
    void tellSettings(GICSetting_t &answer); // the core asks, the controller answers

    void begin(const Message &first);
    void checkSet(const Message &message);
    void checkVirtualSet(const Message &message);
    void checkClear(const Message &message, Answer answer, const Ids &offers, const char *name);
    void checkAnswerToSet(const Message &message, const char *name);
    void checkClearAnswered(Answer answer, Ids &offers);
    void checkQuiesced();
    bool comesTooEarly(std::initializer_list<Answer> answers, const char *received);
    void await(Answer answer) { awaited[answer].isPending = true; }
    void answered(Answer answer) { awaited[answer].isPending = false; }
    template <class... Parts>
    void report(const Parts &...parts);

    const unsigned number;
    const bool checks;
    Comms towardsController, towardsCore;
    Ids offered, offeredToGuest;
    std::array<Awaited, answerCount> awaited{{{"CLEAR"}, {"VCLEAR"}, {"QUIESCE"}, {"DOWNSTREAM WRITE"}, {"SGI WRITE"}, {"DEACTIVATE"}}};
    bool hasBegun = false;
    GICSetting_t settings{}; // the controller's

    kq::ComponentTrace traces;
    kq::EventSourceBase violation;
};

}
