#pragma once

#include <cstdint>
#include <memory>

class CoreState;
class OpTranslator;
enum class InstructionSet : std::uint32_t;

// A plug-in's code generator, which translates the code of cores in place of the library's own. The plug-in has to be built with the
// insides of the library, and to register this object with kq::registerPlugin() before the core runs.
class CodeGeneratorMaker {
public:
    static constexpr const char *interfaceName = "TranslatorPluginInterface";
    using Core = CoreState;

    virtual ~CodeGeneratorMaker() = default;
    virtual std::unique_ptr<OpTranslator> make(InstructionSet instructionSet) = 0;
};
