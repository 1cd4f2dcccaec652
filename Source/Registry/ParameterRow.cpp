#include "Registry/ParameterRow.h"

zorvane::OskiParameterInfo_t ParameterRow::makeRecord(std::uint32_t id) const
{
    zorvane::OskiParameterInfo_t record;
    record.id = id;
    zorvane::copyText(record.name, name);
    record.dataType = type;
    zorvane::copyText(record.description, description);
    record.isRunTime = isRunTime;
    record.minimum = minimum;
    record.maximum = maximum;
    record.defaultValue = defaultValue;
    zorvane::copyText(record.defaultString, defaultString);
    return record;
}
