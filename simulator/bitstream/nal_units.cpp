/*
 * Cuts byte streams at 00 00 01 start codes and handles the escape bytes that keep such codes out
 * of NAL payloads. The splitters return views into the stream, still escaped, and drop what
 * precedes the first start code. Unescape copies a unit without its escape bytes, and AppendUnit
 * does the reverse.
 */
#include "simulator/bitstream/nal_units.h"

#include <cstring>

namespace sim {
namespace {

constexpr std::byte kZero{0}, kOne{1}, kEscape{3};

/// Position of the next 00 00 01, or the end of the stream.
size_t FindStartCode(ByteView stream, size_t from) {
    // `at` is where the 01 may be, so it begins two bytes on. memchr jumps from one 01 to the
    // next, and the two bytes before it decide.
    for (size_t at = from + 2; at < stream.size(); ++at) {
        const void* one = std::memchr(stream.data() + at, 1, stream.size() - at);
        if (!one) break;
        at = static_cast<size_t>(static_cast<const std::byte*>(one) - stream.data());
        if (stream[at - 1] == kZero && stream[at - 2] == kZero) return at - 2;
    }
    return stream.size();
}

}  // namespace

std::vector<ByteView> SplitUnits(ByteView stream) {
    std::vector<ByteView> units;
    for (size_t start = FindStartCode(stream, 0); start < stream.size();) {
        const size_t first = start + 3;
        start = FindStartCode(stream, first);
        // NAL units don't end with a zero byte, so zeros here are padding or the first byte of a
        // 00 00 00 01 start code.
        size_t end = start;
        while (end > first && stream[end - 1] == kZero) --end;
        if (end > first) units.push_back(stream.subspan(first, end - first));
    }
    return units;
}

std::vector<ByteView> SplitMpegUnits(ByteView stream) {
    std::vector<ByteView> units;
    for (size_t start = FindStartCode(stream, 0); start < stream.size();) {
        const size_t first = start + 3;
        start = FindStartCode(stream, first);
        // Trailing zeros stay, as they may be data.
        if (start > first) units.push_back(stream.subspan(first, start - first));
    }
    return units;
}

ByteList Unescape(ByteView unit) {
    ByteList payload;
    payload.reserve(unit.size());
    int zeros = 0;
    for (std::byte b : unit) {
        // 00 00 03 01 becomes 00 00 01. The count restarts, so zeros behind the escape byte count
        // anew.
        if (zeros >= 2 && b == kEscape) {
            zeros = 0;
            continue;
        }
        payload.push_back(b);
        zeros = b == kZero ? zeros + 1 : 0;
    }
    return payload;
}

bool HasRecoveryPoint(ByteView messages) {
    constexpr uint32_t kRecoveryPoint = 6;
    const ByteList payload = Unescape(messages);
    size_t at = 0;
    // Type and size are each a run of 255s plus a last smaller byte: FF 05 means 260.
    const auto readNumber = [&] {
        uint32_t number = 0;
        while (at < payload.size()) {
            const auto part = std::to_integer<uint32_t>(payload[at++]);
            number += part;
            if (part != 255) break;
        }
        return number;
    };
    while (at + 2 < payload.size()) {  // behind the last message is a closing byte
        if (readNumber() == kRecoveryPoint) return true;
        const uint32_t bytes = readNumber();
        // Skips the message's content to reach the next type.
        at += bytes;
    }
    return false;
}

void AppendUnit(ByteList& stream, ByteView payload) {
    stream.insert(stream.end(), {kZero, kZero, kOne});
    int zeros = 0;
    for (std::byte b : payload) {
        // Four zeros become 00 00 03 00 00 03: one escape byte before the third zero, and one at
        // the end from the check below.
        if (zeros == 2 && b <= kEscape) {
            stream.push_back(kEscape);
            zeros = 0;
        }
        stream.push_back(b);
        zeros = b == kZero ? zeros + 1 : 0;
    }
    // A final zero would otherwise be taken for padding and trimmed by SplitUnits.
    if (zeros > 0) stream.push_back(kEscape);
}

}  // namespace sim
