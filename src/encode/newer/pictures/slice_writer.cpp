#include "encode/newer/pictures/slice_writer.h"

namespace mmd {

/// Has the engine write a value after the bits so far.
void SliceWriter::Gap(SliceStep step) {
    // `SliceBegin` writes nothing, and the bits after it continue the word.
    if (step != SliceStep::SliceBegin) EndBits();
    Add({step});
}

/// Completes the template. False if it has more bits or steps than engines accept.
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

/// Adds the step that copies the bits since the last gap. The next ones begin with a new word.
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
