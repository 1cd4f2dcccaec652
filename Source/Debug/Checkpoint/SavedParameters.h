#pragma once

#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"

// The parameters that a component was built with, as preconditions of its checkpoints.
class SavedParameters final : public cp::Serializable {
public:
    explicit SavedParameters(const kq::ParameterMap &parameters)
        : parameters(parameters)
    {
    }

    void serialize(const char *, cp::SerializationInterface *serializer) override
    {
        serializer->start_object("parameters");
        for (const auto &[name, value] : parameters) {
            // Parameters that are newer than a checkpoint had their defaults.
            if (!parameters.isUnusual(name) && !serializer->has(name.c_str()))
                continue;
            std::string text = value;
            serializer->field(name.c_str(), &text);
        }
        serializer->end_object("parameters");
    }

private:
    const kq::ParameterMap &parameters;
};
