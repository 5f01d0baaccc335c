#pragma once

#include <cstdint>
#include <optional>
#include <utility>

namespace sim {

/// The surfaces of the last two reference pictures. MPEG and VC-1 pictures can only refer to these, and
/// decoders know them without being told. The driver does tell the engine their surfaces, so this checks that
/// they are the same.
class LastReferences {
public:
    /// The surfaces of the references in a message.
    struct Names {
        uint32_t forward, backward;
    };

    /// For P pictures: whether the message has the last reference.
    bool IsLast(const Names& names) const { return IsIn(newer_, names.forward); }
    /// For B pictures: whether it has the last two. Those at the start of a stream may have only one.
    bool AreBoth(const Names& names) const {
        const bool needsOne = names.forward == kNone || names.forward == names.backward;
        return IsIn(newer_, names.backward) && (needsOne || IsIn(older_, names.forward));
    }
    /// Whether the references were decoded without damage.
    bool AreWhole(const Names& names) const { return IsWhole(names.forward) && IsWhole(names.backward); }

    /// Adds a reference picture, even if it couldn't be decoded, as later ones refer to it.
    void Add(uint32_t surface, bool isWhole) { older_ = std::exchange(newer_, Picture{surface, isWhole}); }
    /// The second field of the last picture is damaged.
    void SpoilLast() {
        if (newer_) newer_->isWhole = false;
    }
    /// The surface gets other contents.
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
