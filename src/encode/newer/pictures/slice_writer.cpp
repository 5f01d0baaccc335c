#include "encode/newer/pictures/slice_writer.h"

namespace mmd {

void SliceWriter::Gap(SliceStep step) {
    // What independent slices begin with takes no place of its own.
    if (step != SliceStep::SliceBegin) EndBits();
    Add({step});
}

bool SliceWriter::Close(SliceTemplate& out) {
    EndBits();
    const std::span<const uint8_t> bytes = Bytes();
    if (!Fits() || bytes.size() > sizeof template_.words || steps_ >= template_.steps.size()) return false;
    for (size_t i = 0; i < bytes.size(); ++i) {
        template_.words[i / 4] |= uint32_t{bytes[i]} << (24 - 8 * (i % 4));
    }
    out = template_;
    return true;
}

void SliceWriter::EndBits() {
    Add({SliceStep::Copy, Position() - start_});
    AlignTo(32);
    start_ = Position();
}

void SliceWriter::Add(SliceTemplate::Step step) {
    if (steps_ < template_.steps.size()) template_.steps[steps_] = step;
    ++steps_;
}

}  // namespace mmd
