#pragma once

#include <string>
#include <vector>

namespace sim {

/// What in a message contradicts the stream or an earlier message. A real engine would draw wrong pictures.
struct Complaints : std::vector<std::string> {
    /// Why a picture can't be decoded or is spoilt, which is no fault of its message.
    std::string damage;
};

/// Hears why a picture isn't the film's, or isn't coded, where no driver is to blame. A message unless the
/// program knows better.
extern void (*reportDamage)(const std::string& reason);

inline constexpr char kLacksReference[] = "a picture that this one refers to is damaged or was never decoded",
                      kIsDamaged[] = "the data are damaged";

}  // namespace sim
