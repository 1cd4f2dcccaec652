#pragma once

#include "Core/State/CoreState.h"
#include "Loader/DebugInfo/DebugInfoRoot.h"
#include "Loader/ObjectLoader.h"

#include <map>
#include <string>

class Core;
class CoreOski;

// Loads programs for a debugger into memory, as the core sees it now, and sets the PC to their start. Keeps their symbols.
class CoreObjectLoader final : private ObjectLoaderInterface, CoreState::AsyncCallback {
public:
    // The reporter tells its debuggers of bytes that couldn't be written.
    CoreObjectLoader(Core &core, CoreOski &reporter);

    // Throws ObjectLoaderError. Bytes that can't be written are no error, but the platform gets a message.
    void loadImage(const std::string &file);
    // Flags of ObjectLoader, and bit 31 for the properties of an image.
    void setVerbosity(std::uint32_t flags);

    // The lines with labels that a disassembly shows before the instruction at the address.
    std::string getLabels(std::uint64_t address) const;
    // The first symbol at the address, or the first function; empty when there is none.
    std::string getSymbolName(std::uint64_t address) const { return findSymbol(address, false); }
    std::string getFunctionName(std::uint64_t address) const { return findSymbol(address, true); }

private:
    void putPacket(std::uint32_t space, std::uint64_t address, const std::uint8_t *data, std::uint32_t length, std::uint32_t flags,
                   std::uint32_t type) override;
    void putSymbol(std::uint32_t space, const char *name, std::uint64_t address, std::uint64_t size, std::uint32_t binding,
                   std::uint32_t type) override;
    void putProgramExecutionStartAddress(std::uint64_t address) override;
    void putSourceReference(std::uint32_t, std::uint64_t, const char *, int) override {}
    void putSpecificObjectInfo(std::uint32_t space, const char *key, const char *text, std::uint64_t number, void *opaque) override;

    std::string findSymbol(std::uint64_t address, bool onlyFunctions) const;
    void run() override; // before the core's next instruction, which may follow a reset or other images

    struct Symbol {
        std::string name;
        bool isFunction;
    };

    Core &core;
    CoreOski &reporter;
    DebugInfoDB::DebugInfoRoot debugInfo;
    ObjectLoader loader;
    std::uint64_t startAddress = 0;
    std::multimap<std::uint64_t, Symbol> symbols;
    std::map<std::string, std::string> objectInfo; // properties of the image, such as "ELF:machine"
    bool isForAArch64 = false; // the image
    std::uint32_t verbosity = 0;
    std::string currentFile;
    std::uint64_t lost = 0, firstLost = 0; // how many bytes of this image couldn't be written, and the address of the first
};
