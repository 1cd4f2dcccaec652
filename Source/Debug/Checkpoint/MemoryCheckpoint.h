#pragma once

#include "Debug/Checkpoint/BaseCheckpoint.h"

#include <vector>

namespace qx {
class BusSlaveControl;
struct QXBusSlaveRegionInfo;
}

// The checkpoint of a bus slave's memory: its regions in the stream "root", their bytes one after the other in "data". All else is as if
// nobody had written it. Allocation tags are in "tags", for each page that has some.
class MemoryCheckpoint final : public cp::BaseCheckpoint {
public:
    MemoryCheckpoint(zorvane::CAInterface &owner, qx::BusSlaveControl &slave)
        : BaseCheckpoint(owner)
        , slave(slave)
    {
    }

protected:
    void doCheckpoint(cp::StreamInterface &streams, bool isSaving) override;

private:
    std::vector<qx::QXBusSlaveRegionInfo> findRegions();
    void transferTags(cp::StreamInterface &streams, bool isSaving);

    qx::BusSlaveControl &slave;
};
