#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

struct BlitParams;

/// Identifies a field by its surface, which stays referenced, and its version, which each picture changes.
struct KnownField {
    KnownField() = default;
    explicit KnownField(const SurfaceView& field)
        : surface(field.Surface().Original()), version(surface->Version()), role(field.Role()) {}
    bool operator==(const KnownField&) const = default;

    Ref<VideoSurface> surface;
    uint32_t version = 0;
    PlaneRole role{};
};

/// Five consecutive fields, with the present one in the middle. Missing later fields are null. Missing
/// earlier ones are replaced by later ones with the same lines, or null if there aren't enough of these.
struct FieldWindow {
    std::array<SurfaceView*, 5> fields{};  ///< in the order of time
    bool isOdd = false;                    ///< the present field has the odd lines
    bool isRepeated = false;               ///< the same fields as the last time, for another target
    /// The previous field is missing, or pictures were skipped: the window doesn't continue the last one.
    bool isFirst = false;

    /// The field that comes `distance` fields after the present one.
    SurfaceView* At(int distance) const { return fields[static_cast<size_t>(distance + 2)]; }
    SurfaceView*& At(int distance) { return fields[static_cast<size_t>(distance + 2)]; }
    /// The window around the field before the present one.
    FieldWindow Before() const {
        return {.fields = {nullptr, fields[0], fields[1], fields[2], fields[3]}, .isOdd = !isOdd};
    }
};

/// Returns the fields around the one that a blit shows.
FieldWindow FindFields(const BlitParams& params);

}  // namespace mmd
