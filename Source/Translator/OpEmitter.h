#pragma once

#include "Core/Component/PointerAuthentication.h"
#include "Features/MemoryBlockInstruction.h"
#include "Translator/Reg.h"
#include "Translator/VectorOperations.h"

#include <cstdint>
#include <vector>

class CGLabel;
struct DecodeCaseReport;

// The interface between decoders and code generators: one function for each operation of which instructions consist.
class OpEmitter {
public:
    // How trap checks are emitted. The path on which a conditional instruction doesn't execute may have to report a
    // trap without taking it.
    enum TrapMode : std::uint32_t { TakeTrap = 1, ReportTrap = 2, TakeAndReportTrap = 3 };

    virtual ~OpEmitter() = default;

    std::uint32_t trapMode = TakeTrap;

    // Called for operations that a generator doesn't implement: makes the instruction UNDEFINED.
    virtual void unsupportedOperation(const char *name) = 0;

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"
#define OPERATION(name, parameters, arguments) \
    virtual void name parameters { unsupportedOperation(#name); }
#include "Translator/Operations.inc"
#undef OPERATION
#pragma GCC diagnostic pop
};
