#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace sim {

using ByteView = std::span<const std::byte>;
using ByteList = std::vector<std::byte>;

/// Bits of a number below `count`.
constexpr uint32_t WidthFor(uint32_t count) {
    return count < 2 ? 0 : static_cast<uint32_t>(std::bit_width(count - 1));
}

/// Reads numbers of any width, the highest bit first. Behind the end it reads zeros and remembers that.
class BitReader {
public:
    explicit BitReader(ByteView bytes) : bytes_(bytes) {}

    /// Up to 32 bits.
    uint32_t Bits(uint32_t count);
    bool Flag() { return Bits(1) != 0; }
    /// Exp-Golomb codes of H.264 and HEVC.
    uint32_t Unsigned();
    int32_t Signed();
    void Skip(size_t bits) { position_ += bits; }

    /// In bits from the start.
    size_t Position() const { return position_; }
    bool Overrun() const { return position_ > 8 * bytes_.size(); }
    /// Whether anything but the closing 1 and its zeros is left.
    bool MoreData() const;

private:
    ByteView bytes_;
    size_t position_ = 0;
};

/// The counterpart of BitReader.
class BitWriter {
public:
    void Bits(uint32_t value, uint32_t count);
    void Flag(bool value) { Bits(value, 1); }
    void Unsigned(uint32_t value);
    void Signed(int32_t value);
    /// Copies bits from `from`, which then stands behind them.
    void Copy(BitReader& from, size_t bits);
    /// A 1 and zeros up to the next whole byte.
    void Close();

    size_t Position() const { return 8 * bytes_.size() - free_; }
    /// Whole bytes; valid after Close.
    const ByteList& Bytes() const { return bytes_; }

private:
    ByteList bytes_;
    uint32_t free_ = 0;  // unused low bits of the last byte
};

}  // namespace sim
