#pragma once

#include <cstdint>
#include <optional>
#include <utility>

namespace sim {

/// The surfaces of the last two pictures that others may refer to. MPEG and VC-1 know no further ones, so the
/// decoder takes them by their order; the engine has to see that the message means the same.
class LastReferences {
public:
    /// The surfaces that a message names.
    struct Names {
        uint32_t forward, backward;
    };

    /// For predicted pictures.
    bool IsLast(const Names& names) const { return newer_ == names.forward; }
    /// For bidirectional pictures. The first ones of a film have no picture before them and need none.
    bool AreBoth(const Names& names) const {
        const bool needsOne = names.forward == kNone || names.forward == names.backward;
        return newer_ == names.backward && (older_ == names.forward || needsOne);
    }

    void Add(uint32_t surface) { older_ = std::exchange(newer_, surface); }
    /// Something else is in the surface.
    void Lose(uint32_t surface) {
        for (std::optional<uint32_t>* reference : {&older_, &newer_}) {
            if (*reference == surface) reference->reset();
        }
    }

private:
    static constexpr uint32_t kNone = 0xFFFF;

    std::optional<uint32_t> older_, newer_;
};

}  // namespace sim
