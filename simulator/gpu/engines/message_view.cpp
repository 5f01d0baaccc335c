/*
 * Gives typed access to the bytes of a driver message, whichever of the two forms it has. Open
 * tells the forms apart by the first number and checks the sizes, and the getters then go through
 * Get, which turns a Field into a place in the fixed layout or in an item. Reads past the end give
 * 0, so a missing item or a short record looks like one full of zeros and needs no error path. The
 * codec decides, through RecordOf, where the picture record lies and where its bit depths are.
 */
#include "simulator/gpu/engines/message_view.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint32_t kFixedBytes = 3556, kMotionJpegBytes = 164, kItemHeader = 40;
constexpr size_t kDirectory = 24, kEntryBytes = 16;

// Goes from the last byte to the first, so the byte at the offset ends up lowest: 0x34 0x12 gives
// 0x1234. Each byte is checked by itself, so a number that straddles the end keeps the low bytes
// that exist.
uint32_t ReadNumber(ByteView bytes, size_t offset, size_t size) {
    uint32_t value = 0;
    for (size_t i = size; i-- > 0;) {
        value = value << 8 | (offset + i < bytes.size() ? std::to_integer<uint32_t>(bytes[offset + i]) : 0);
    }
    return value;
}

/// A codec's picture record: number of its item, size in bytes, offset of the two bit depths (minus 8), and
/// offset of the flag for a conversion to eight bits.
struct RecordPlace {
    // An offset left at UINT32_MAX lies past the end of the record and reads as 0, so such codecs
    // get 8 bits and no conversion.
    uint32_t item = 0, bytes = 0, bitDepths = UINT32_MAX, conversion = UINT32_MAX;
};

RecordPlace RecordOf(Codec codec) {
    switch (codec) {
        case Codec::H264:
        case Codec::H264Next: return {6, 1124, 17};
        case Codec::Vc1: return {7, 36};
        case Codec::Mpeg2: return {10, 160};
        case Codec::Mpeg4: return {11, 216};
        case Codec::Hevc: return {13, 276, 9, 240};
        case Codec::Vp9: return {14, 116, 98, 102};
        case Codec::Av1: return {17, 3576, 658, 998};
        default: return {};
    }
}

}  // namespace

uint32_t ReadU32(ByteView bytes, size_t offset) { return ReadNumber(bytes, offset, 4); }
uint32_t ReadU16(ByteView bytes, size_t offset) { return ReadNumber(bytes, offset, 2); }
uint32_t ReadU8(ByteView bytes, size_t offset) { return ReadNumber(bytes, offset, 1); }
int32_t ReadI8(ByteView bytes, size_t offset) { return static_cast<int8_t>(ReadU8(bytes, offset)); }
int32_t ReadI32(ByteView bytes, size_t offset) { return static_cast<int32_t>(ReadU32(bytes, offset)); }

std::optional<MessageView> MessageView::Open(ByteView bytes) {
    const uint32_t first = ReadU32(bytes, 0);
    if (first == kFixedBytes || first == kMotionJpegBytes) {
        // The first number is the message's own size here. A longer buffer is cut to it, so that
        // Get can't pick up bytes that follow the message.
        if (bytes.size() < first) return {};
        return MessageView(bytes.first(first), false);
    }
    if (first != kItemHeader || bytes.size() < kItemHeader) return {};
    // In create messages, the size field is that of later decode messages, so check the list of items.
    const size_t count = ReadU32(bytes, 8);
    // Keeps the loop within entries that are fully there: 40 bytes leave room for (40 - 24) / 16 =
    // 1 entry.
    if (count > (bytes.size() - kDirectory) / kEntryBytes) return {};
    for (size_t i = 0; i < count; ++i) {
        const size_t entry = kDirectory + kEntryBytes * i;
        // The sum needs 64 bits: offset 0xFFFFFFF0 plus size 0x20 would wrap to 0x10 and pass.
        // Item relies on this check when it cuts out its span.
        if (uint64_t{ReadU32(bytes, entry + 4)} + ReadU32(bytes, entry + 8) > bytes.size()) return {};
    }
    return MessageView(bytes, true);
}

// If a type occurs more than once, the last entry wins, as the loop goes on after a match.
ByteView MessageView::Item(uint32_t type) const {
    ByteView item;
    for (size_t i = 0; i < ReadU32(bytes_, 8); ++i) {
        const size_t entry = kDirectory + kEntryBytes * i;
        if (ReadU32(bytes_, entry) != type) continue;
        item = bytes_.subspan(ReadU32(bytes_, entry + 4), ReadU32(bytes_, entry + 8));
    }
    return item;
}

uint32_t MessageView::Get(const Field& field) const {
    if (!hasItems_) return field.fixed == kNowhere ? 0 : ReadU32(bytes_, field.fixed);
    return ReadU32(field.item == 0 ? bytes_ : Item(field.item), field.offset);
}

// Create messages keep codec and size in item 1, decode messages in item 2. The fixed form differs
// too: byte 28 is the width in a create message, but the height in a decode message.
Codec MessageView::GetCodec() const {
    return static_cast<Codec>(Get(Type() == MessageType::Create ? kCreateCodec : kCodec));
}

uint32_t MessageView::Width() const { return Get(Type() == MessageType::Create ? kCreateWidth : kWidth); }
uint32_t MessageView::Height() const { return Get(Type() == MessageType::Create ? kCreateHeight : kHeight); }

PlaneFields MessageView::Target() const {
    return {Get(kLumaPitch), Get(kChromaPitch), Get(kLumaOffset), Get(kChromaOffset)};
}

TilingFields MessageView::Tiling() const {
    return {Get(kTileMode),     Get(kLumaTiling),      Get(kChromaTiling),
            Get(kStacked) != 0, Get(kOtherLumaOffset), Get(kOtherChromaOffset)};
}

PlaneFields MessageView::ScaledTarget() const {
    return {Get(kScaledLumaPitch), Get(kScaledChromaPitch), Get(kScaledLumaOffset), Get(kScaledChromaOffset)};
}

uint32_t MessageView::ScaledSide(uint32_t side, const Field& ratio) const {
    // Only the newer form has the ratios, as fixed-point numbers with 24 fractional bits.
    const uint32_t value = Get(ratio);
    // The ratio is full size to scaled size, and adding half of it rounds to the nearest: 1080
    // with 0x1800000 (1.5) gives 720. A ratio of 0, as in the fixed form, means half the size.
    return value == 0 ? side / 2 : static_cast<uint32_t>(((uint64_t{side} << 24) + value / 2) / value);
}

ByteView MessageView::Record() const {
    const RecordPlace place = RecordOf(GetCodec());
    if (hasItems_) return Item(place.item);
    constexpr size_t kRecord = 224;
    if (bytes_.size() < kFixedBytes) return {};
    // The record ends with the message at the latest, which leaves 3556 - 224 = 3332 bytes. The
    // 3576 bytes of AV1 are cut to that.
    return bytes_.subspan(kRecord, std::min<size_t>(place.bytes, kFixedBytes - kRecord));
}

uint32_t MessageView::BitDepth() const {
    const ByteView record = Record();
    const size_t place = RecordOf(GetCodec()).bitDepths;
    // The two depths are adjacent bytes: 0 for luma and 2 for chroma give 10.
    return 8 + std::max(ReadU8(record, place), ReadU8(record, place + 1));
}

bool MessageView::WantsEightBits() const { return ReadU8(Record(), RecordOf(GetCodec()).conversion) != 0; }

}  // namespace sim
