#pragma once

#include <string>
#include <vector>

namespace sim {

/// What in a message contradicts the stream or an earlier message. A real engine would draw wrong pictures.
using Complaints = std::vector<std::string>;

}  // namespace sim
