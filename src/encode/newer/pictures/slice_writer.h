#pragma once

#include "encode/newer/pictures/header_bits.h"
#include "encode/newer/pictures/slice_template.h"

namespace mmd {

/// Writes the template of a picture's slice headers, with gaps for values that only the engine knows.
class SliceWriter : public HeaderBits {
public:
    /// Has the engine write a value after the bits so far.
    void Gap(SliceStep step);
    /// Returns the template in `out`. False if it would be too long.
    bool Close(SliceTemplate& out);

private:
    void EndBits();
    void Add(SliceTemplate::Step step);

    SliceTemplate template_;
    size_t steps_ = 0;
    uint32_t start_ = 0;  // of the bits that no step copies yet
};

}  // namespace mmd
