#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class QXBusMaster;
class Redistributor;

// Turns the messages of devices into interrupts (LPIs) for cores. A device writes the number of an event; software has said,
// by commands that it leaves in memory, which interrupt that is and to which core it goes.
class InterruptTranslationService {
public:
    static constexpr unsigned frameSize = 0x20000, translaterOffset = 0x10040;

    struct Configuration {
        unsigned eventBits = 16, deviceBits = 16;
        std::uint32_t identification = 0; // GITS_IIDR
    };
    // Commands name cores by the addresses of their frames.
    using FindCore = std::function<Redistributor *(std::uint64_t address)>;

    InterruptTranslationService(const Configuration &configuration, QXBusMaster &memory, FindCore findCore);

    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // --- Registers, in words
    std::uint32_t read(unsigned offset) const;
    void write(unsigned offset, std::uint32_t value);

    // A device's write to the translation register
    void translate(std::uint32_t device, std::uint32_t event);

private:
    using Words = std::array<std::uint64_t, 4>;
    enum TableType : unsigned { Devices = 1, Collections = 4 };
    static constexpr unsigned tableCount = 2, entrySize = 8;

    struct Device {
        unsigned eventBits;
        std::uint64_t table; // tells devices' events apart, which lie in memory nowhere
    };
    struct Event {
        std::uint32_t interrupt;
        std::uint16_t collection;
    };

    std::uint64_t readType() const;
    void processCommands();
    void execute(const Words &command);
    bool hasRoom(unsigned table, std::uint32_t index) const;

    void mapDevice(const Words &command);
    void mapCollection(const Words &command);
    void mapEvent(const Words &command, std::uint32_t interrupt);
    void moveEvent(const Words &command);
    void discardEvent(const Words &command);
    void moveAll(const Words &command);

    Device *findDevice(std::uint32_t id);
    Event *findEvent(std::uint32_t device, std::uint32_t event);
    Redistributor *coreOf(std::uint16_t collection);
    // Calls act(core, interrupt) if the event is mapped to both.
    template <class Act>
    void withTarget(std::uint32_t device, std::uint32_t event, Act act);

    const Configuration configuration;
    QXBusMaster &memory;
    const FindCore findCore;

    bool enabled = false;
    std::uint64_t queue = 0; // GITS_CBASER
    std::uint32_t writeOffset = 0, readOffset = 0;
    std::array<std::uint64_t, tableCount> tables{}; // GITS_BASER

    std::map<std::uint32_t, Device> devices;
    std::map<std::pair<std::uint64_t, std::uint32_t>, Event> events; // by table and number
    std::map<std::uint16_t, std::uint64_t> collections;
};

}
