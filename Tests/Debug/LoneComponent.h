/*
 * Makes a single component from a model's name for tests, and saves and restores checkpoints of
 * components in memory. The constructor of LoneComponent asks a factory for the component, takes
 * ownership of it and collects its interfaces in a map; the register and trace methods then look
 * up what they need in that map. The free checkpoint functions take a component instead, find its
 * checkpoint interface anew on each call and hand it a CheckpointStreams, whose map of texts is
 * what a test keeps between saving and restoring.
 */
#pragma once

#include "Debug/Checkpoint/CheckpointInterface.h"
#include "Debug/ComponentTraces.h"
#include "Debug/Oski.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Framework/StreamInterface.h"
#include "Registry/InternalCpuFactory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

// A checkpoint: the contents of its streams, by their names
using CheckpointTexts = std::map<std::string, std::string>;

struct CheckpointStreams final : cp::StreamInterface {
    CheckpointTexts content;
    // Each handle leads to the text of its stream and to the position of the next read. The
    // pointers stay valid while other streams are opened, because a std::map does not move its
    // elements.
    std::map<Handle, std::pair<std::string *, std::size_t>> opened;

    Handle open(const char *name, Mode mode) override
    {
        // This has to come before content[name], which would create an empty stream for a missing
        // name.
        if (mode == Read && !content.contains(name))
            return noHandle;
        // Closing removes nothing from the map, so its size is a number that no earlier handle
        // has: 0, then 1, then 2.
        const auto handle = static_cast<Handle>(opened.size());
        opened[handle] = {&content[name], 0};
        if (mode == Write)
            content[name].clear();
        return handle;
    }
    void close(Handle) override {}
    std::int32_t read(Handle handle, void *buffer, std::uint32_t count) override
    {
        auto &[text, position] = opened.at(handle);
        // At the end of the text, copy returns 0, and with fewer characters left than count it
        // returns just those: with 10 characters and a count of 8, the reads give 8, 2 and 0.
        const std::size_t done = text->copy(static_cast<char *>(buffer), count, position);
        position += done;
        return static_cast<std::int32_t>(done);
    }
    std::int32_t write(Handle handle, const void *buffer, std::uint32_t count) override
    {
        opened.at(handle).first->append(static_cast<const char *>(buffer), count);
        return static_cast<std::int32_t>(count);
    }
    CAInterface *ObtainInterface(const char *, std::uint32_t, std::uint32_t *) override { return nullptr; }
};

inline cp::CheckpointInterface &checkpointOf(kq::Component &component)
{
    kq::OskiMap interfaces;
    component.populateOskiMap(interfaces, "");
    return dynamic_cast<cp::CheckpointInterface &>(*interfaces.at(component.getName())->ObtainInterface("CheckpointInterface0", 0, nullptr));
}

inline CheckpointTexts saveCheckpoint(kq::Component &component)
{
    CheckpointStreams streams;
    EXPECT_TRUE(checkpointOf(component).save(&streams));
    return std::move(streams.content);
}

inline void restoreCheckpoint(kq::Component &component, const CheckpointTexts &saved)
{
    CheckpointStreams streams;
    streams.content = saved;
    EXPECT_TRUE(checkpointOf(component).restore(&streams));
}

// A component named "unit", without a platform around it, made by its model's name. Tests use its debug interface, which has the same name.
class LoneComponent {
public:
    LoneComponent(const std::string &model, const kq::ParameterMap &parameters, kq::SimulationContext *context = nullptr)
    {
        InternalCpuFactory *made = nullptr;
        makeCpuFactory(model.c_str(), &made, nullptr);
        // The factory is owned before the check, so it is also freed when instantiate fails and
        // the constructor throws.
        const std::unique_ptr<InternalCpuFactory> factory(made);
        if (!factory)
            throw std::runtime_error("There is no model " + model);
        kq::Component *instance = nullptr;
        std::string error;
        factory->instantiate(&instance, context, "unit", parameters, &error);
        if (!instance)
            throw std::runtime_error(error);
        component.reset(instance);
        component->populateOskiMap(interfaces, "");
    }

    kq::Component &operator*() const { return *component; }
    kq::Component *operator->() const { return component.get(); }

    kq::ComponentTrace &traces(const std::string &interface = "unit") const
    {
        return tracesOf(*interfaces.at(interface));
    }

    zorvane::Oski &debugger() const { return dynamic_cast<zorvane::Oski &>(*interfaces.at("unit")->ObtainInterface("zorvane.Oski2", 0, nullptr)); }
    std::vector<std::string> registerGroups() const
    {
        std::vector<std::string> names;
        for (const zorvane::OskiRegGroup_t &group : groups())
            names.push_back(group.name);
        return names;
    }
    std::vector<zorvane::OskiRegInfo_t> registers(const std::string &group) const
    {
        for (const zorvane::OskiRegGroup_t &candidate : groups())
            if (candidate.name == group) {
                std::vector<zorvane::OskiRegInfo_t> infos(candidate.registers);
                std::uint32_t count = 0;
                EXPECT_EQ(debugger().OskiRegGetMap(candidate.id, 0, candidate.registers, &count, infos.data()), zorvane::OskiStatusOk);
                return infos;
            }
        ADD_FAILURE() << "no group " << group;
        return {};
    }
    std::uint64_t readRegister(const std::string &group, const std::string &name) const
    {
        const auto infos = registers(group);
        const auto info = std::ranges::find(infos, name, &zorvane::OskiRegInfo_t::name);
        if (info == infos.end())
            throw std::runtime_error("There is no register " + name);
        zorvane::OskiReg_t value{.number = info->number};
        std::uint32_t count = 0;
        EXPECT_EQ(debugger().OskiRegRead(1, &value, &count), zorvane::OskiStatusOk) << name;
        std::uint64_t number = 0;
        // Copies the first eight bytes of the value, so a wider register loses the rest.
        std::memcpy(&number, value.bytes, sizeof number);
        return number;
    }

private:
    std::vector<zorvane::OskiRegGroup_t> groups() const
    {
        // There is room for 64 groups in the call; afterwards the vector shrinks to the number
        // that was reported.
        std::vector<zorvane::OskiRegGroup_t> found(64);
        std::uint32_t count = 0;
        EXPECT_EQ(debugger().OskiRegGetGroups(0, found.size(), &count, found.data()), zorvane::OskiStatusOk);
        found.resize(count);
        return found;
    }

    std::unique_ptr<kq::Component> component;
    // Declared after the component, so the map is destroyed before what it points to.
    kq::OskiMap interfaces; // pointers to what the component owns
};
