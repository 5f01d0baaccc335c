#include "encode/newer/pictures/header_writers.h"

#include <bit>

namespace mmd {

/// Writes the lowest `count` bits of `value`: u(n).
void HeaderBits::Bits(uint32_t value, uint32_t count) {
    while (count > 0) {
        // Fill the current byte, as far as there are bits for it.
        const uint32_t free = 8 - position_ % 8, taken = std::min(free, count);
        const uint32_t part = value >> (count - taken) & ((1u << taken) - 1);
        if (position_ / 8 < kBytes) {
            bytes_[position_ / 8] |= static_cast<uint8_t>(part << (free - taken));
        }
        position_ += taken;
        count -= taken;
    }
}

/// Writes an Exp-Golomb code: ue(v).
void HeaderBits::Unsigned(uint32_t value) {
    // `value` + 1 in binary, with one 0 in front for each of its bits but the first.
    const uint64_t code = uint64_t{value} + 1;
    const auto width = static_cast<uint32_t>(std::bit_width(code));
    Bits(0, width - 1);
    Flag(true);
    Bits(static_cast<uint32_t>(code), width - 1);
}

/// Writes a signed Exp-Golomb code, se(v): positive values have the odd codes.
void HeaderBits::Signed(int32_t value) {
    const auto magnitude = static_cast<uint32_t>(value < 0 ? -int64_t{value} : value);
    Unsigned(value > 0 ? 2 * magnitude - 1 : 2 * magnitude);
}

void HeaderBits::AlignTo(uint32_t bits) {
    while (position_ % bits != 0) Flag(false);
}

/// Adds the trailing bits and the start code, and keeps start codes out of the payload.
NalUnit NalWriter::Close() {
    if (Position() > 8 * headerBytes_) {
        Flag(true);
        AlignTo(8);
    }
    NalUnit unit;
    for (const uint8_t byte : {0, 0, 0, 1}) unit.Append(byte);
    uint32_t zeros = 0, index = 0;
    for (const uint8_t byte : Bytes()) {
        // After two zeros, values up to 3 would look like a start code: emulation_prevention_three_byte.
        const bool isPayload = index++ >= headerBytes_;
        if (isPayload && zeros >= 2 && byte <= 3) {
            unit.Append(3);
            zeros = 0;
        }
        zeros = isPayload && byte == 0 ? zeros + 1 : 0;
        unit.Append(byte);
    }
    return unit;
}

/// Writes a NAL unit with one SEI message, whose payload is `payload`.
NalUnit WriteMessage(uint32_t header, uint32_t headerBytes, uint32_t type, HeaderBits payload) {
    if (payload.Position() % 8 != 0) {
        payload.Flag(true);
        payload.AlignTo(8);
    }
    NalWriter out(header, headerBytes);
    out.Bits(type, 8);
    out.Bits(static_cast<uint32_t>(payload.Bytes().size()), 8);
    for (const uint8_t byte : payload.Bytes()) out.Bits(byte, 8);
    return out.Close();
}

/// Leaves a gap after the bits so far, in which the engine writes a value.
void SliceWriter::Gap(SliceStep step) {
    // `SliceBegin` isn't a gap, and comes right after one: there are no bits to copy before it.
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
