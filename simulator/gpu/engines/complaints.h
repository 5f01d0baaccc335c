#pragma once

#include <string>
#include <vector>

namespace sim {

/// Contradictions between a message and the stream, or an earlier message: faults of the driver, for which a
/// real engine would decode wrong pictures.
struct Complaints : std::vector<std::string> {
    /// Why a picture is damaged or can't be decoded though the message is right; empty if it is intact.
    std::string damage;
};

/// Called for damaged pictures, and for pictures that aren't encoded, if the driver isn't to blame. Prints a
/// message unless the program sets another function.
extern void (*reportDamage)(const std::string& reason);

inline constexpr char kLacksReference[] = "a picture that this one refers to is damaged or was never decoded",
                      kIsDamaged[] = "the data are damaged";

}  // namespace sim
