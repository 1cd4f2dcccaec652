#pragma once

#include <cstdint>
#include <istream>
#include <optional>
#include <string>
#include <vector>

namespace kq {

using CsvRows = std::vector<std::vector<std::string>>;

// Comma-separated values, with quotes around those that have commas, quotes or line ends within. Throws std::runtime_error with the
// line that is wrong.
CsvRows readCsv(std::istream &stream);

// A table in such a file: the rows between "begin table NAME" and "end table". The first one has labels, and columns without a label are
// left out. A missing table is reported on standard error.
class CsvTable {
public:
    struct Row {
        std::vector<std::string> cells;
        std::uint32_t number; // the row's number in the file, from 1 on

        // The number in a cell; nothing if that isn't a number of 32 bits. The base is 10, or that of a prefix: 0b, 0o or 0, 0d, 0x.
        std::optional<std::uint32_t> numberAt(std::size_t column) const;
    };

    CsvTable(const std::string &file, std::string name);

    const std::string &getName() const { return name; }
    const std::vector<std::string> &getLabels() const { return labels; }
    const std::vector<Row> &getRows() const { return rows; }

private:
    void readLabels(const std::vector<std::string> &cells, std::uint32_t line);

    const std::string name;
    std::vector<std::string> labels;
    std::vector<std::size_t> columns; // where the columns with labels are in the file's rows
    std::vector<Row> rows;
};

}
