#pragma once

#include "Bus/RegisterFrame.h"

#include <algorithm>
#include <span>

// Whether an access has met a register that is closed to whoever makes it. A register that can only be read ignores writes, unless it is closed.
template <class Block>
bool isClosed(const Block &block, std::span<const qx::FrameRow<Block>> rows, const qx::FrameEvent &event)
{
    if (event.refusal != qx::FrameRefusal::ReadOnly)
        return event.refusal == qx::FrameRefusal::NotOpen;
    const auto row = std::ranges::find(rows, event.reg->namePattern, &qx::FrameRow<Block>::name);
    return row->shape.isOpen && !row->shape.isOpen(block, event.access);
}
