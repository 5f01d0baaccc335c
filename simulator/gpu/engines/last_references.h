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
    bool IsLast(const Names& names) const { return IsIn(newer_, names.forward); }
    /// For bidirectional pictures. The first ones of a film have no picture before them and need none.
    bool AreBoth(const Names& names) const {
        const bool needsOne = names.forward == kNone || names.forward == names.backward;
        return IsIn(newer_, names.backward) && (needsOne || IsIn(older_, names.forward));
    }
    /// Whether all that the message names are as the stream has them.
    bool AreWhole(const Names& names) const { return IsWhole(names.forward) && IsWhole(names.backward); }

    /// Also of a picture that couldn't be decoded: the next ones refer to what there is of it.
    void Add(uint32_t surface, bool isWhole) { older_ = std::exchange(newer_, Picture{surface, isWhole}); }
    /// The second field of the last picture isn't as the stream has it.
    void SpoilLast() {
        if (newer_) newer_->isWhole = false;
    }
    /// Something else is in the surface.
    void Lose(uint32_t surface) {
        for (std::optional<Picture>* reference : {&older_, &newer_}) {
            if (IsIn(*reference, surface)) reference->reset();
        }
    }

private:
    static constexpr uint32_t kNone = 0xFFFF;

    struct Picture {
        uint32_t surface;
        bool isWhole;
    };

    static bool IsIn(const std::optional<Picture>& picture, uint32_t surface) {
        return picture && picture->surface == surface;
    }
    bool IsWhole(uint32_t surface) const {
        const bool isSpoilt =
            (IsIn(newer_, surface) && !newer_->isWhole) || (IsIn(older_, surface) && !older_->isWhole);
        return !isSpoilt;
    }

    std::optional<Picture> older_, newer_;
};

}  // namespace sim
