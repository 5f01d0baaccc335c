#include "simulator/bitstream/av1_syntax.h"

#include <algorithm>

#include "simulator/bitstream/fields.h"

namespace sim::av1 {
namespace {

bool CodeSequence(auto& coder, SequenceHeader& sequence) {
    bool off = false;
    coder.Bits(sequence.profile, 3);
    coder.Skip(1);  // still picture
    coder.Flag(off);
    if (off) return false;  // the short header of a still picture
    coder.Flag(off);
    if (off) return false;  // timing
    bool delays = false;
    coder.Flag(delays);
    uint32_t points = 0;
    coder.Bits(points, 5);
    for (uint32_t i = 0; i <= points; ++i) {
        uint32_t layers = 0, level = 0;
        coder.Bits(layers, 12);
        coder.Bits(level, 5);
        if (level > 7) coder.Skip(1);
        bool delay = false;
        if (delays) coder.Flag(delay);
        if (delay) coder.Skip(4);
        if (layers != 0) return false;
    }
    uint32_t widthBits = sequence.widthBits - 1, heightBits = sequence.heightBits - 1;
    coder.Bits(widthBits, 4);
    coder.Bits(heightBits, 4);
    sequence.widthBits = widthBits + 1;
    sequence.heightBits = heightBits + 1;
    uint32_t width = sequence.maxWidth - 1, height = sequence.maxHeight - 1;
    coder.Bits(width, sequence.widthBits);
    coder.Bits(height, sequence.heightBits);
    sequence.maxWidth = width + 1;
    sequence.maxHeight = height + 1;
    coder.Flag(off);
    if (off) return false;  // frame numbers
    coder.Flag(sequence.largeSuperblocks);
    coder.Flag(sequence.filterIntra);
    coder.Flag(sequence.intraEdgeFilter);
    coder.Flag(sequence.interintra);
    coder.Flag(sequence.maskedCompound);
    coder.Flag(sequence.warpedMotion);
    coder.Flag(sequence.dualFilter);
    bool hasOrder = sequence.orderHintBits != 0;
    coder.Flag(hasOrder);
    if (hasOrder) {
        coder.Flag(sequence.distanceWeights);
        coder.Flag(sequence.referenceVectors);
    }
    const auto choice = [&coder](uint32_t& value) {
        bool each = value == SequenceHeader::kEachFrame;
        coder.Flag(each);
        if (each) {
            value = SequenceHeader::kEachFrame;
        } else {
            coder.Bits(value, 1);
        }
    };
    choice(sequence.screenContent);
    if (sequence.screenContent > 0) {
        choice(sequence.integerVectors);
    } else {
        sequence.integerVectors = SequenceHeader::kEachFrame;
    }
    if (hasOrder) {
        uint32_t bits = sequence.orderHintBits - 1;
        coder.Bits(bits, 3);
        sequence.orderHintBits = bits + 1;
    }
    coder.Flag(sequence.superResolution);
    coder.Flag(sequence.cdef);
    coder.Flag(sequence.restoration);

    bool deep = sequence.bitDepth > 8;
    coder.Flag(deep);
    sequence.bitDepth = deep ? 10 : 8;
    if (sequence.profile != 0) return false;
    coder.Flag(sequence.monochrome);
    bool colors = false;
    coder.Flag(colors);
    if (colors) coder.Skip(24);
    coder.Skip(1);  // range
    if (!sequence.monochrome) {
        coder.Skip(2);  // where chroma samples lie
        coder.Flag(sequence.separateChromaDeltas);
    }
    coder.Flag(sequence.filmGrain);
    return true;
}

/// Seven bits to a byte, the lowest first.
std::optional<size_t> ReadLength(ByteView& bytes) {
    size_t length = 0;
    for (uint32_t shift = 0; shift < 56 && !bytes.empty(); shift += 7) {
        const auto byte = std::to_integer<size_t>(bytes[0]);
        bytes = bytes.subspan(1);
        length |= (byte & 0x7F) << shift;
        if (byte < 0x80) return length;
    }
    return {};
}

}  // namespace

std::vector<Unit> SplitUnits(ByteView packet) {
    std::vector<Unit> units;
    while (!packet.empty()) {
        const auto header = std::to_integer<uint32_t>(packet[0]);
        const bool hasExtension = header >> 2 & 1, hasLength = header >> 1 & 1;
        packet = packet.subspan(std::min<size_t>(hasExtension ? 2 : 1, packet.size()));
        const size_t length = hasLength ? ReadLength(packet).value_or(0) : packet.size();
        const size_t whole = std::min(length, packet.size());
        units.push_back({header >> 3 & 15, packet.first(whole)});
        packet = packet.subspan(whole);
    }
    return units;
}

void AppendUnit(ByteList& stream, Unit::Type type, ByteView payload) {
    constexpr uint32_t kHasLength = 2;
    stream.push_back(static_cast<std::byte>(type << 3 | kHasLength));
    size_t length = payload.size();
    for (; length > 0x7F; length >>= 7)
        stream.push_back(static_cast<std::byte>(length & 0x7F) | std::byte{0x80});
    stream.push_back(static_cast<std::byte>(length));
    stream.insert(stream.end(), payload.begin(), payload.end());
}

std::optional<SequenceHeader> ReadSequence(ByteView payload) {
    FieldReader in(payload);
    SequenceHeader sequence;
    if (!CodeSequence(in, sequence) || in.Overrun()) return {};
    return sequence;
}

ByteList WriteSequence(const SequenceHeader& sequence) {
    FieldWriter out;
    SequenceHeader copy = sequence;
    CodeSequence(out, copy);
    bool closing = true;
    out.Flag(closing);
    return out.Bytes();
}

std::vector<ByteView> SplitTiles(ByteView group, const Tiles& tiles) {
    const size_t count = tiles.Count();
    if (count > 1 && !group.empty()) group = group.subspan(1);  // says that all tiles are there
    std::vector<ByteView> parts;
    while (parts.size() + 1 < count && group.size() >= tiles.sizeBytes) {
        size_t length = 1;
        for (uint32_t i = 0; i < tiles.sizeBytes; ++i) length += std::to_integer<size_t>(group[i]) << 8 * i;
        group = group.subspan(tiles.sizeBytes);
        parts.push_back(group.first(std::min(length, group.size())));
        group = group.subspan(parts.back().size());
    }
    parts.push_back(group);
    return parts;
}

}  // namespace sim::av1
