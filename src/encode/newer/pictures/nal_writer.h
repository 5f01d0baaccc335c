#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "encode/newer/pictures/header_bits.h"

namespace mmd {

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

}  // namespace mmd
