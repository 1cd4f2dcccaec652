#pragma once

#include <cstdint>
#include <memory>

class CoreState;
class OpTranslator;
enum class InstructionSet : std::uint32_t;

// Translates the code of a core in place of the library's own code generator. A plug-in that brings one is built with the
// insides of the library, and hands it over with kq::registerPlugin() before the core runs.
class CodeGeneratorMaker {
public:
    static constexpr const char *interfaceName = "TranslatorPluginInterface";
    using Core = CoreState;

    virtual ~CodeGeneratorMaker() = default;
    virtual std::unique_ptr<OpTranslator> make(InstructionSet instructionSet) = 0;
};
