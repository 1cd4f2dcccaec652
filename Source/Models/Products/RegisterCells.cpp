#include "Models/Products/RegisterCells.h"

#include "Framework/SerializationInterface.h"

#include <algorithm>

RegisterCells::Cell &RegisterCells::add(std::string name, std::uint64_t mask, std::uint64_t reset, ProductRegister::Keep keep, std::uint8_t slots)
{
    return cells.emplace_back(Cell{std::move(name), mask, reset, std::vector<std::uint64_t>(std::max<std::size_t>(slots, 1), reset), keep});
}

RegisterCells::Cell *RegisterCells::find(std::string_view name)
{
    const auto found = std::ranges::find(cells, name, &Cell::name);
    return found == cells.end() ? nullptr : &*found;
}

void RegisterCells::reset(ProductRegister::Keep kept)
{
    for (Cell &cell : cells)
        if (cell.keep == kept) {
            std::ranges::fill(cell.values, cell.reset);
            if (cell.place)
                *cell.place = cell.reset;
        }
}

void RegisterCells::setPeripheralBase(std::uint64_t address)
{
    for (Cell &cell : cells)
        if (cell.showsPeripheralBase)
            cell.reset = address;
}

void RegisterCells::serialize(cp::SerializationInterface &serializer)
{
    for (Cell &cell : cells) {
        if (!serializer.has(cell.name.c_str())) // older checkpoints lack later registers
            continue;
        if (cell.values.size() == 1)
            serializer.field(cell.name.c_str(), cell.place ? cell.place : &cell.values[0]);
        else
            cp::arrayField(serializer, cell.name.c_str(), cell.values);
    }
}
