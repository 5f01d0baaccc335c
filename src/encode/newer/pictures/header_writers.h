#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "encode/newer/pictures/slice_template.h"

namespace mmd {

/// Writes the syntax elements of headers one after another, the highest bit first.
class HeaderBits {
public:
    /// u(n): the lowest `count` bits of `value`, up to 32.
    void Bits(uint32_t value, uint32_t count);
    void Flag(bool value) { Bits(value, 1); }
    /// ue(v) and se(v): Exp-Golomb codes.
    void Unsigned(uint32_t value);
    void Signed(int32_t value);

    uint32_t Position() const { return position_; }
    /// Appends zeros up to a multiple of `bits`.
    void AlignTo(uint32_t bits);
    /// False if more was written than there is space for.
    bool Fits() const { return position_ <= 8 * kBytes; }
    std::span<const uint8_t> Bytes() const {
        return std::span(bytes_).first(std::min<size_t>((position_ + 7) / 8, kBytes));
    }

private:
    static constexpr size_t kBytes = 512;

    std::array<uint8_t, kBytes> bytes_{};
    uint32_t position_ = 0;  // in bits
};

/// A NAL unit of an H.264 or HEVC stream with its start code.
class NalUnit {
public:
    std::span<const std::byte> Bytes() const { return std::span(bytes_).first(size_); }

private:
    friend class NalWriter;

    void Append(uint8_t byte) {
        if (size_ < bytes_.size()) bytes_[size_++] = std::byte{byte};
    }

    std::array<std::byte, 1024> bytes_{};  // longer units would be cut
    size_t size_ = 0;
};

/// Writes a NAL unit, such as a parameter set or an SEI message.
class NalWriter : public HeaderBits {
public:
    /// `header`: the unit's header, of 1 byte (H.264), 2 (HEVC), or 4 (H.264 prefix).
    NalWriter(uint32_t header, uint32_t headerBytes) : headerBytes_(headerBytes) {
        Bits(header, 8 * headerBytes);
    }

    /// Ends the unit. A payload gets its trailing bits, and emulation prevention bytes.
    NalUnit Close();

private:
    const uint32_t headerBytes_;
};

/// Writes a NAL unit with one SEI message. `type`: its payloadType. The rest is as for `NalWriter`.
NalUnit WriteMessage(uint32_t header, uint32_t headerBytes, uint32_t type, HeaderBits payload);

/// Writes the template of a picture's slice headers, with gaps for values that only the engine knows.
class SliceWriter : public HeaderBits {
public:
    /// Leaves a gap after the bits so far, in which the engine writes a value.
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
