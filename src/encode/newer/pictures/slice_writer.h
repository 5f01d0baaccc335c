#pragma once

#include "encode/newer/pictures/header_bits.h"
#include "encode/newer/pictures/slice_template.h"

namespace mmd {

/// Writes the headers of slices, with gaps for what only the engine knows.
class SliceWriter : public HeaderBits {
public:
    /// The gap stands behind the bits so far.
    void Gap(SliceStep step);
    /// False when the header is too long for a template.
    bool Close(SliceTemplate& out);

private:
    void EndBits();
    void Add(SliceTemplate::Step step);

    SliceTemplate template_;
    size_t steps_ = 0;
    uint32_t start_ = 0;  // of the bits that no step copies yet
};

}  // namespace mmd
