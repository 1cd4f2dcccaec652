#pragma once

#include <cstdint>
#include <optional>

namespace GICv3 {

// A message between a redistributor and the CPU interface of its core, in the format of the GIC stream protocol. The first four bits are
// its kind; their meaning depends on the direction.
class Command {
public:
    enum TowardsCPU : std::uint8_t {
        Set = 1, // offers an interrupt
        Clear = 3,
        Quiesce = 4,
        VirtualSet = 6, // Set for the guest that runs
        VirtualClear = 7,
        DownstreamWrite = 8,
        GenerateSGIAcknowledge = 9,
        DeactivateAcknowledge = 10,
        UpstreamWriteAcknowledge = 11,
        ActivateAcknowledge = 12,
    };
    enum TowardsTopLevel : std::uint8_t {
        Activate = 1,
        Release = 3, // gives an offered interrupt back
        ClearAcknowledge = 4,
        Deactivate = 6,
        GenerateSGI = 7,
        UpstreamWrite = 8,
        QuiesceAcknowledge = 9,
        DownstreamWriteAcknowledge = 11,
    };
    // Which register a write is about, in bits 11 to 4.
    enum Register : std::uint8_t { Settings = 0, PhysicalInterfaceEnables = 0, VirtualInterfaceEnables = 1, PriorityChanged = 2 };
    // The system register by which software has sent an interrupt, in bits 5 and 4.
    enum SGIRegister : std::uint8_t { SGI0R, SGI1R, ASGI1R };

    // Makes a message to send. All fields but its kind are 0.
    explicit Command(TowardsCPU kind) : Command(kind, true) {}
    explicit Command(TowardsTopLevel kind) : Command(kind, false) {}
    // A message about an interrupt; idLength is 0 for numbers of 16 bits, 1 for 24.
    template <class Kind>
    Command(Kind kind, std::uint32_t id, unsigned idLength) : Command(kind)
    {
        set(7, 6, idLength);
        set(47, 16, id);
    }
    // Restores a message from its word().
    static Command fromWord(TowardsTopLevel kind, std::uint64_t word)
    {
        Command command(kind);
        command.bits = word;
        return command;
    }
    // Decodes a received message. Empty if it isn't valid.
    static std::optional<Command> receive(bool towardsCPU, std::uint8_t length, const std::uint8_t *bytes);

    unsigned kind() const { return get(3, 0); }
    std::uint32_t interruptId() const { return get(47, 16); }
    // A field, from its highest bit down to its lowest.
    std::uint32_t get(unsigned msb, unsigned lsb) const { return static_cast<std::uint32_t>(bits >> lsb & mask(msb, lsb)); }
    bool get(unsigned bit) const { return get(bit, bit); }
    void set(unsigned msb, unsigned lsb, std::uint64_t value) { bits = (bits & ~(mask(msb, lsb) << lsb)) | (value & mask(msb, lsb)) << lsb; }
    void set(unsigned bit, bool value) { set(bit, bit, value); }

    bool isTowardsCPU() const { return towardsCPU; }
    // Whether the redistributor answers this message.
    bool needsAcknowledgement() const;
    static std::uint8_t shortestLength(bool towardsCPU, unsigned kind);
    // Bytes to send. A message is shorter while the fields at its end are empty.
    std::uint8_t length() const;
    std::uint64_t word() const { return bits; }
    const std::uint8_t *data() const { return reinterpret_cast<const std::uint8_t *>(&bits); }

private:
    Command(unsigned kind, bool towardsCPU);

    static constexpr std::uint64_t mask(unsigned msb, unsigned lsb) { return ~std::uint64_t{0} >> (63 - msb + lsb); }

    std::uint64_t bits = 0;
    bool towardsCPU;
};

}
