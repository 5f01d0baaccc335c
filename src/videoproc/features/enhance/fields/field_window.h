#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

struct BlitParams;

/// Tells whether a field is the one that was there before, also after its surface has ended or got another
/// picture.
struct KnownField {
    KnownField() = default;
    explicit KnownField(const SurfaceView& field)
        : surface(field.Surface().Original()), version(surface->Version()), role(field.Role()) {}
    bool operator==(const KnownField&) const = default;

    Ref<VideoSurface> surface;
    uint32_t version = 0;
    PlaneRole role{};
};

/// Five fields that follow each other in time, around the present one. Those that nobody has are null, but
/// later ones with the same lines stand for those before the present one.
struct FieldWindow {
    std::array<SurfaceView*, 5> fields{};
    bool isOdd = false;       ///< the present field has the odd lines
    bool isRepeated = false;  ///< the same fields as the last time, for another target
    /// Nobody has the field before the present one, or pictures were left out before it. What was shown last
    /// may lie in the same surface all the same.
    bool isFirst = false;

    /// `distance` counts fields from the present one on, which is 0.
    SurfaceView* At(int distance) const { return fields[static_cast<size_t>(distance + 2)]; }
    SurfaceView*& At(int distance) { return fields[static_cast<size_t>(distance + 2)]; }
    /// The same around the field before the present one.
    FieldWindow Before() const {
        return {.fields = {nullptr, fields[0], fields[1], fields[2], fields[3]}, .isOdd = !isOdd};
    }
};

/// The fields around the one that a blit shows.
FieldWindow FindFields(const BlitParams& params);

}  // namespace mmd
