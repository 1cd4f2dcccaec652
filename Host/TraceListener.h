#pragma once

#include "Framework/TraceListener.h"

namespace host {

using kq::TraceEvent;
using kq::TraceListener;

} // namespace host
