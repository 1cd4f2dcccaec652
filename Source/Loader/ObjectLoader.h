#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class FileInterface;
class ObjectLoader;
namespace DebugInfoDB {
struct DebugInfoRoot;
}

// Section flags and types have the values of ELF files in all formats.
namespace section {
enum Flag : std::uint32_t { Writable = 1, OccupiesMemory = 2, Executable = 4 };
enum Type : std::uint32_t { Data = 1, Zeroes = 8 };
} // namespace section

// Receives the contents of an image from the loader of its format.
class ObjectLoaderRawInterface {
public:
    virtual ~ObjectLoaderRawInterface() = default;

    // A call without data only declares a section with its flags.
    virtual void putRawData(const char *sectionName, std::uint64_t address, std::uint64_t size,
                            const std::uint8_t *data, std::uint32_t flags, std::uint32_t type)
        = 0;
    // The section name is empty for a symbol that belongs to no section.
    virtual void putSymbol(const char *name, std::uint64_t address, std::uint64_t size, const char *sectionName,
                           std::uint32_t binding, std::uint32_t type)
        = 0;
    virtual void putProgramExecutionStartAddress(std::uint64_t address) = 0;
    virtual void putSourceReference(std::uint64_t address, const char *sectionName, const char *fileName, int line) = 0;
    virtual void putSpecificObjectInfo(const char *key, const char *sectionName, const char *text, std::uint64_t number,
                                       void *opaque)
        = 0;
};

// The consumer of an image. It receives the contents, sorted into address spaces.
class ObjectLoaderInterface {
public:
    // The address space of symbols that belong to no section.
    static constexpr std::uint32_t noSpace = 0x7fffffff;

    virtual ~ObjectLoaderInterface() = default;
    virtual void putPacket(std::uint32_t space, std::uint64_t address, const std::uint8_t *data, std::uint32_t length,
                           std::uint32_t flags, std::uint32_t type)
        = 0;
    virtual void putSymbol(std::uint32_t space, const char *name, std::uint64_t address, std::uint64_t size,
                           std::uint32_t binding, std::uint32_t type)
        = 0;
    virtual void putProgramExecutionStartAddress(std::uint64_t address) = 0;
    virtual void putSourceReference(std::uint32_t space, std::uint64_t address, const char *fileName, int line) = 0;
    virtual void putSpecificObjectInfo(std::uint32_t /*space*/, const char * /*key*/, const char * /*text*/,
                                       std::uint64_t /*number*/, void * /*opaque*/)
    {
    }
};

// Loads one image format. Throws ObjectLoaderErrorFormatNotRecognized as long as the file may be of another format.
class ObjectLoaderFormatSpecificLoader {
public:
    virtual ~ObjectLoaderFormatSpecificLoader() = default;
    virtual void load(FileInterface &file, ObjectLoaderRawInterface &sink, bool verbose) = 0;
    virtual const char *getName() const = 0;
    virtual void setLoaderParameter(const std::string &name, const std::string &value);
    // Whether the format is left out of the list of supported ones in messages. It is tried all the same.
    virtual bool isUnlisted() const { return false; }

    ObjectLoader *owner = nullptr;
};

struct AddressSpaceInfo {
    std::uint32_t id;
    std::uint32_t bytesPerPacket; // size of an addressable unit
    std::uint32_t addressIncrement; // difference between the addresses of two units
    std::uint32_t addressBits;
    std::string name;

    std::uint64_t addressMask() const;
};

// Sections whose names match the pattern are loaded into an address space, or ignored.
struct SectionMappingRule {
    std::string pattern;
    std::uint32_t spaceIndex;
    bool ignore;
};

struct AddressSpaceTable {
    std::vector<AddressSpaceInfo> spaces;
    std::vector<SectionMappingRule> rules;
    std::uint32_t defaultSpaceIndex;
};

// Reads an image file of any known format and hands its contents to a consumer. The loaders of the formats are tried one after the other.
// They call the functions put... of this object, which find out the address space of each section.
class ObjectLoader : public ObjectLoaderRawInterface {
public:
    // Without a table there is one address space of bytes, named "default". The consumer may be null.
    ObjectLoader(const AddressSpaceTable *addressSpaces, ObjectLoaderInterface *consumer);
    ~ObjectLoader() override;

    // Throws ObjectLoaderError. The consumer may have received a part of the contents by then.
    void load(const std::string &fileName);
    void load(FileInterface &file);

    // Adds a format that is tried last (append) or first.
    void registerObjectLoaderFormatSpecificLoader(std::unique_ptr<ObjectLoaderFormatSpecificLoader> loader,
                                                  bool append);
    // The loader name "ObjectLoader" stands for this object. Its only parameter is "putPacketChunks": whether the consumer gets data in
    // large pieces instead of unit by unit.
    void setLoaderParameter(const std::string &loaderName, const std::string &name, const std::string &value);

    enum Verbose : std::uint32_t {
        General = 1,
        Symbols = 2,
        SourceReferences = 4,
        StartAddresses = 8,
        RawData = 0x10,
        Packets = 0x20,
        DataDump = 0x40,
        FormatLoaders = 0x80,
        ObjectInfo = 0x100,
    };
    void setVerbose(std::uint32_t mask) { verbose = mask; }
    // Receives the image's information for debuggers; null if nobody wants it.
    DebugInfoDB::DebugInfoRoot *debugInfo = nullptr;

    void putRawData(const char *sectionName, std::uint64_t address, std::uint64_t size, const std::uint8_t *data,
                    std::uint32_t flags, std::uint32_t type) override;
    void putSymbol(const char *name, std::uint64_t address, std::uint64_t size, const char *sectionName,
                   std::uint32_t binding, std::uint32_t type) override;
    void putProgramExecutionStartAddress(std::uint64_t address) override;
    void putSourceReference(std::uint64_t address, const char *sectionName, const char *fileName, int line) override;
    void putSpecificObjectInfo(const char *key, const char *sectionName, const char *text, std::uint64_t number,
                               void *opaque) override;

private:
    const AddressSpaceInfo *resolveSectionPlacement(const char *sectionName, std::uint32_t flags);
    const AddressSpaceInfo &placementOrDefault(const char *sectionName);
    void applyEnvironmentParameters(const std::string &loaderName, const std::string &ending);

    const AddressSpaceTable &addressSpaces;
    const AddressSpaceInfo &defaultSpace;
    ObjectLoaderInterface *consumer;
    std::vector<std::unique_ptr<ObjectLoaderFormatSpecificLoader>> loaders; // in the order in which they are tried
    std::map<std::string, const AddressSpaceInfo *, std::less<>> placementCache; // address space of each section that was mentioned; null: ignored
    std::uint32_t verbose = 0;
    bool putPacketChunks = false;
};

// Whether the whole text matches the pattern, which can have *, ?, [set], [!set], and a backslash before a character that stands for
// itself. Throws std::runtime_error for an unfinished pattern.
bool GlobStyleMatch(std::string_view pattern, std::string_view text);
