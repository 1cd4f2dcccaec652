#pragma once

#include "Framework/Component.h"

#include <string>
#include <vector>

// A component that is connected to a host, and all messages that it reports to that.
class MessageRecorder {
public:
    MessageRecorder()
    {
        host.message.addBehaviour<&MessageRecorder::hear>(this);
        kq::connectPorts(host, component.control);
    }

    kq::Component component{"cluster", nullptr};
    std::vector<std::string> messages;

private:
    void hear(const std::string &text, int) { messages.push_back(text); }

    kq::KQControlProtocol host;
};
