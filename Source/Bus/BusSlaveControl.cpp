#include "Bus/BusSlaveControl.h"

namespace qx {

BusSlaveControl::BusSlaveControl()
{
    registerBehaviour("setFillPattern", setFillPattern);
    registerBehaviour("setAccess", setAccess);
    registerBehaviour("getReadStorage", getReadStorage);
    registerBehaviour("getWriteStorage", getWriteStorage);
    registerBehaviour("forgetContents", forgetContents);
    registerBehaviour("getTagStorage", getTagStorage);
    registerBehaviour("getRegionIterHandle", getRegionIterHandle);
    registerBehaviour("getNextRegionInfo", getNextRegionInfo);
    registerBehaviour("closeRegionIterHandle", closeRegionIterHandle);
    registerBehaviour("provideReadStorage", provideReadStorage);
    registerBehaviour("provideReadStorageEx", provideReadStorageEx);
    registerBehaviour("provideWriteStorage", provideWriteStorage);
    registerBehaviour("provideWriteStorageEx", provideWriteStorageEx);
    registerBehaviour("provideReadWriteStorage", provideReadWriteStorage);
    registerBehaviour("provideReadWriteStorageEx", provideReadWriteStorageEx);
    registerBehaviour("configure", configure);
    registerBehaviour("reset", reset);
}

} // namespace qx
