#include "Bus/RegisterFrame.h"

namespace qx {

std::string FrameRegister::withNumber(std::string text) const
{
    const std::size_t place = text.find('#');
    return place == std::string::npos ? text : text.replace(place, 1, std::to_string(number));
}

}
