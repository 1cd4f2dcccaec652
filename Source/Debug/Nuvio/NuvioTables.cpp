#include "Debug/Nuvio/NuvioTables.h"

#include <utility>

namespace nuvio::r0master {

NuvioTables::NuvioTables(NuvioInstance &instance, std::vector<NuvioTable> given)
    : tables(std::move(given))
{
    const NuvioFunction::Argument table{"tableId", "NumberU64"};
    instance.addFunction({"table_getList", "The tables, with what their columns mean.", {}, "TableInfo[]", [this](const NuvioArguments &) { return list(); }});
    instance.addFunction({"table_read", "Rows as they are now.", {{"count", "NumberU64", true}, {"index", "NumberU64"}, table}, "TableReadResult",
                          [this](const NuvioArguments &arguments) { return read(arguments); }});
    instance.addFunction({"table_write", "Changes cells of some rows.", {{"records", "TableRecord[]"}, table}, "TableWriteResult",
                          [this](const NuvioArguments &arguments) { return write(arguments); }});
}

const NuvioTable &NuvioTables::tableFor(const NuvioArguments &arguments) const
{
    const auto id = arguments.get("tableId");
    if (id >= tables.size())
        throw NuvioErrorException(E_unknown_table_id, "Unknown table id.");
    return tables[id];
}

NuvioValue NuvioTables::list() const
{
    NuvioValue::Array result;
    for (const NuvioTable &table : tables) {
        NuvioValue::Array columns;
        for (const auto &[name, type, bitWidth, description] : table.columns)
            columns.push_back(NuvioValue::Object{{"name", name}, {"description", description}, {"type", type}, {"bitWidth", bitWidth}, {"rwMode", "r"}});
        result.push_back(NuvioValue::Object{{"name", table.name}, {"description", table.description}, {"tableId", result.size()}, {"columns", std::move(columns)},
                                            {"minIndex", 0u}, {"maxIndex", table.rows - 1}});
    }
    return result;
}

NuvioValue NuvioTables::read(const NuvioArguments &arguments) const
{
    const NuvioTable &table = tableFor(arguments);
    const auto first = arguments.get("index"), count = arguments.find<std::uint64_t>("count").value_or(1);
    if (count && first + count < first)
        throw NuvioErrorException(E_index_out_of_range, "Index plus count is overflowed.");
    if (count && first + count > table.rows)
        throw NuvioErrorException(E_index_out_of_range, "Index plus count is larger than maxIndex.");
    NuvioValue::Array data;
    for (NuvioValue::Object &row : table.read(first, count))
        data.push_back(NuvioValue::Object{{"index", first + data.size()}, {"row", std::move(row)}});
    return NuvioValue::Object{{"data", std::move(data)}};
}

NuvioValue NuvioTables::write(const NuvioArguments &arguments) const
{
    tableFor(arguments);
    if (!arguments.get<NuvioValue::Array>("records").empty())
        throw NuvioErrorException(E_not_implemented, "Cannot write table");
    return NuvioValue::Object();
}

}
