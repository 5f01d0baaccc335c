#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "encode/newer/pictures/header_bits.h"

namespace mmd {

/// A unit of an H.264 or HEVC stream, from its start code on.
class NalUnit {
public:
    std::span<const std::byte> Bytes() const { return std::span(bytes_).first(size_); }

private:
    friend class NalWriter;

    void Append(uint8_t byte) {
        if (size_ < bytes_.size()) bytes_[size_++] = std::byte{byte};
    }

    std::array<std::byte, 1024> bytes_{};
    size_t size_ = 0;
};

/// Writes units that stand in front of pictures.
class NalWriter : public HeaderBits {
public:
    /// The first bytes of a unit say what it is.
    NalWriter(uint32_t header, uint32_t headerBytes) : headerBytes_(headerBytes) {
        Bits(header, 8 * headerBytes);
    }

    /// The payload ends with a 1, unless there is none.
    NalUnit Close();

private:
    const uint32_t headerBytes_;
};

/// A unit with one supplemental message. `header`: the unit's, of so many bytes.
NalUnit WriteMessage(uint32_t header, uint32_t headerBytes, uint32_t type, HeaderBits payload);

}  // namespace mmd
