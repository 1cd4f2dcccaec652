#pragma once

#include "Framework/Component.h"

#include <string>
#include <vector>

// A component and its host, which keeps all messages that the component reports.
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
