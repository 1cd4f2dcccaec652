#pragma once

#include "Debug/Nuvio/NuvioInstance.h"

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <string>
#include <vector>

// The host's part of the message interface for debuggers (Nuvio). It gives each instance a number, and delivers messages at once, on the
// sender's thread.
class NuvioHost : public nuvio::r0master::CANuvioInterface,
                  public nuvio::r0master::NuvioConnectionInterface,
                  private nuvio::r0master::NuvioInterface {
public:
    std::map<std::string, std::uint64_t> instances;
    bool cutsResponses = false; // whether responses are damaged: they end after the number of their receiver

    // Tells all instances that the host is leaving and won't answer any more.
    void leave()
    {
        for (const auto &[watcher, callback] : atShutdown)
            tell(watcher, callback, {});
        hasLeft = true;
    }

    NuvioConnectionInterface *getNuvioConnection() override { return this; }
    CAInterface *ObtainInterface(const char *, std::uint32_t, std::uint32_t *) override { return this; }
    std::uint64_t registerChannel(NuvioInterface *receiver) override
    {
        const std::lock_guard guard(lock);
        channels.push_back(receiver);
        return channels.size() - 1;
    }
    void unregisterChannel(std::uint64_t channel) override { channels[channel] = nullptr; }
    std::int32_t processAsyncMessages(bool) override { return nuvio::r0master::E_internal_error; } // nothing comes later: calls without an answer fail
    NuvioInterface *getRemoteInterface() override { return this; }

private:
    static constexpr std::uint64_t firstInstance = 2;

    // Delivers a message. Instances are numbered in the order of their channels; the host itself has the numbers below "firstInstance".
    std::uint32_t nuvioHandleMessage(const std::uint64_t *message) override
    {
        const bool isResponse = *message >> 56 == 0xE2;
        const std::uint64_t receiver = message[2];
        const std::uint64_t rest[] = {0xE220ull << 48 | 3, message[1], receiver};
        if (isResponse && cutsResponses)
            message = rest;
        if (receiver >= firstInstance) {
            NuvioInterface *const channel = channels.at(receiver - firstInstance);
            return channel ? channel->nuvioHandleMessage(message) : 0; // null when that instance has left
        }
        if (isResponse)
            return channels.back()->nuvioHandleMessage(message); // to the newest instance, which has no number until it is registered
        serve(message);
        return 0;
    }

    // Tells a watcher of an event, by a call of the function that it has named.
    void tell(std::uint64_t watcher, const std::string &callback, nuvio::r0master::NuvioValue::Object fields)
    {
        using namespace nuvio::r0master;
        NuvioValue::Words event{0, 0, watcher};
        NuvioValue(callback).appendTo(event);
        NuvioValue(NuvioValue::Object{{"fields", std::move(fields)}}).appendTo(event);
        event[0] = 0xE120ull << 48 | event.size();
        nuvioHandleMessage(event.data());
    }

    void serve(const std::uint64_t *message)
    {
        using namespace nuvio::r0master;
        EXPECT_FALSE(hasLeft);
        const std::uint64_t *position = message + 3, *end = message + (*message & 0xFFFFFFFFFFFF);
        const auto function = NuvioValue::read(position, end).as<std::string>();
        const NuvioValue arguments = NuvioValue::read(position, end);
        NuvioValue result;
        if (function == "instanceRegistry_registerInstance") {
            const auto name = arguments.find("instName")->as<std::string>();
            const std::uint64_t id = arguments.find("channelId")->as<std::uint64_t>() + firstInstance;
            instances[name] = id;
            result = NuvioValue::Object{{"instId", id}, {"instName", name}};
        } else if (function == "event_getEventSource") {
            result = NuvioValue::Object{{"evSrcId", arguments.find("name")->as<std::string>() == "NUVIO_SHUTDOWN_LEAVE"}};
        } else if (function == "eventStream_create") {
            auto &events = arguments.find("evSrcId")->as<std::uint64_t>() ? atShutdown : watchers;
            events[arguments.find("ecInstId")->as<std::uint64_t>()] = arguments.find("ecFunc")->as<std::string>();
            result = 0;
        } else if (function == "instanceRegistry_unregisterInstance") {
            const NuvioValue id = *arguments.find("aInstId");
            watchers.erase(id.as<std::uint64_t>());
            atShutdown.erase(id.as<std::uint64_t>());
            for (const auto &[watcher, callback] : watchers)
                tell(watcher, callback, {{"EVENT", "removed"}, {"INST_ID", id}});
        }
        NuvioValue::Words response{0, message[1], message[1] >> 32, 0};
        result.appendTo(response);
        response[0] = 0xE220ull << 48 | response.size();
        if (*message >> 56 == 0xE0)
            nuvioHandleMessage(response.data());
    }

    std::mutex lock;
    std::vector<NuvioInterface *> channels;
    // For each instance that watches, the function to call when another instance leaves (watchers) or the host does (atShutdown)
    std::map<std::uint64_t, std::string> watchers, atShutdown;
    bool hasLeft = false;
};
