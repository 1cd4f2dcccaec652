#include "Core/State/CoreStateTran.h"

CoreStateTran::CoreStateTran(const CoreFeatures &features)
    : features(features)
{
}
