#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace sim {

using ByteView = std::span<const std::byte>;
using ByteList = std::vector<std::byte>;

/// How many bits a number below `count` needs.
constexpr uint32_t WidthFor(uint32_t count) {
    return count < 2 ? 0 : static_cast<uint32_t>(std::bit_width(count - 1));
}

/// Reads bits, the highest of each byte first. After the end it returns zeros, and `Overrun` is true.
class BitReader {
public:
    explicit BitReader(ByteView bytes) : bytes_(bytes) {}

    /// Reads an unsigned number of up to 32 bits.
    uint32_t Bits(uint32_t count);
    bool Flag() { return Bits(1) != 0; }
    /// ue(v) and se(v): Exp-Golomb codes of H.264 and HEVC.
    uint32_t Unsigned();
    int32_t Signed();
    void Skip(size_t bits) { position_ += bits; }

    /// In bits, from the start.
    size_t Position() const { return position_; }
    bool Overrun() const { return position_ > 8 * bytes_.size(); }
    /// more_rbsp_data: whether there is more than the closing 1 and its zeros.
    bool MoreData() const;

private:
    ByteView bytes_;
    size_t position_ = 0;
};

/// Writes what `BitReader` reads.
class BitWriter {
public:
    void Bits(uint32_t value, uint32_t count);
    void Flag(bool value) { Bits(value, 1); }
    void Unsigned(uint32_t value);
    void Signed(int32_t value);
    /// Copies the next `bits` bits of `from`.
    void Copy(BitReader& from, size_t bits);
    /// rbsp_trailing_bits: a 1, and zeros up to the next whole byte.
    void Close();

    size_t Position() const { return 8 * bytes_.size() - free_; }
    /// What was written. The last byte is complete after `Close`.
    const ByteList& Bytes() const { return bytes_; }

private:
    ByteList bytes_;
    uint32_t free_ = 0;  // unused low bits of the last byte
};

}  // namespace sim
