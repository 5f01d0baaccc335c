/*
 * Moves fields of up to 32 bits out of and into byte arrays, highest bits first. Both directions
 * handle at most one byte per round, and the Exp-Golomb codes are built on these plain fields. The
 * reader's position may run past the end, so callers can check `Overrun` once after a group of
 * reads.
 */
#include "simulator/bitstream/bits.h"

#include <algorithm>
#include <bit>

namespace sim {

uint32_t BitReader::Bits(uint32_t count) {
    uint32_t value = 0;
    while (count > 0) {
        const size_t byte = position_ / 8;
        const uint32_t used = position_ % 8;
        // Limited by both the field and the current byte: 5 bits from position 6 come as 2, then
        // 3.
        const uint32_t take = std::min(count, 8 - used);
        const uint32_t source = byte < bytes_.size() ? std::to_integer<uint32_t>(bytes_[byte]) : 0;
        value = value << take | (source >> (8 - used - take) & ((1u << take) - 1));
        position_ += take;
        count -= take;
    }
    return value;
}

uint32_t BitReader::Unsigned() {
    uint32_t zeros = 0;
    while (zeros < 32 && !Overrun() && !Flag()) ++zeros;
    // The bits 00101 have two zeros, so they give 3 + 1 = 4. A shift by 32 would be undefined,
    // hence the separate case.
    return zeros == 32 ? UINT32_MAX : (1u << zeros) - 1 + Bits(zeros);
}

int32_t BitReader::Signed() {
    const uint32_t code = Unsigned();
    const auto magnitude = static_cast<int32_t>(code / 2 + code % 2);
    return code % 2 ? magnitude : -magnitude;
}

bool BitReader::MoreData() const {
    size_t last = bytes_.size();
    while (last > 0 && bytes_[last - 1] == std::byte{0}) --last;
    if (last == 0) return false;
    const auto closing = static_cast<size_t>(std::countr_zero(std::to_integer<uint8_t>(bytes_[last - 1])));
    // For a last byte of 0xA0 the closing 1 is at bit 2, so only positions 0 and 1 hold data.
    return position_ < 8 * last - closing - 1;
}

void BitWriter::Bits(uint32_t value, uint32_t count) {
    while (count > 0) {
        if (free_ == 0) {
            bytes_.push_back(std::byte{0});
            free_ = 8;
        }
        const uint32_t take = std::min(count, free_);
        const uint32_t part = value >> (count - take) & ((1u << take) - 1);
        bytes_.back() |= static_cast<std::byte>(part << (free_ - take));
        free_ -= take;
        count -= take;
    }
}

void BitWriter::Unsigned(uint32_t value) {
    // 64 bits keep the sum from wrapping at UINT32_MAX.
    const uint64_t code = uint64_t{value} + 1;
    const auto width = static_cast<uint32_t>(std::bit_width(code));
    Bits(0, width - 1);
    Flag(true);
    Bits(static_cast<uint32_t>(code), width - 1);
}

void BitWriter::Signed(int32_t value) {
    const uint32_t magnitude = value < 0 ? 0u - static_cast<uint32_t>(value) : static_cast<uint32_t>(value);
    Unsigned(value > 0 ? 2 * magnitude - 1 : 2 * magnitude);
}

void BitWriter::Copy(BitReader& from, size_t bits) {
    for (; bits >= 32; bits -= 32) Bits(from.Bits(32), 32);
    const auto rest = static_cast<uint32_t>(bits);
    Bits(from.Bits(rest), rest);
}

void BitWriter::Close() {
    Flag(true);
    free_ = 0;
}

}  // namespace sim
