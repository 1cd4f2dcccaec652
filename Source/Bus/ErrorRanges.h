#pragma once

#include "Framework/Port.h"

#include <cstdint>
#include <map>

namespace cp {
class SerializationInterface;
}

namespace qx {

// Which pages of a memory have errors, for platforms that test how software copes with them.
class ErrorRanges {
public:
    enum Error : std::uint32_t { None, Correctable, Uncorrectable };

    Error at(std::uint64_t offset) const;
    // Sets the error of all pages that the range touches.
    void set(std::uint64_t offset, std::uint64_t length, Error error);
    void clear() { changes.clear(); }
    void serialize(const char *name, cp::SerializationInterface &serializer);

private:
    std::map<std::uint64_t, Error> changes; // the error of all pages from this offset on, until the next entry
};

// The port through which a platform sets errors. Offsets count from the start of the memory; the type is an ErrorRanges::Error.
class ErrorConfigPort final : public kq::Port {
public:
    ErrorConfigPort();

    kq::PeerConnector<void(std::uint32_t offset, std::uint32_t length, std::uint32_t type)> setErrorRange;
    kq::PeerConnector<void()> clearErrorRange;
};

}
