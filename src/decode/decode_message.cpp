#include "decode/decode_message.h"

#include <algorithm>
#include <cstring>

namespace mmd {
namespace {

// A message of items has a header, a directory (type, offset, size and 0 of each item), a gap, and the items.
constexpr uint32_t kBlockBytes = 3556;
constexpr uint32_t kMotionJpegBytes = 164;
constexpr uint32_t kItemHeaderBytes = 24;
constexpr uint32_t kItemEntryBytes = 16;
constexpr uint32_t kItemGap = 16;
constexpr uint32_t kItemMessageMark = 40;  // what such a message begins with; a block begins with its size

enum MessageType : uint32_t { kCreateMessage = 0, kDecodeMessage = 1, kDestroyMessage = 2 };

constexpr uint32_t kNowhere = UINT32_MAX;
constexpr auto kHeader = DecodeMessage::Record::None, kPicture = DecodeMessage::Record::Picture,
               kOutput = DecodeMessage::Record::Output;

/// The offsets of a field in each layout, in bytes; `kNowhere` if the layout doesn't have it.
struct FieldPlace {
    uint32_t block;
    DecodeMessage::Record item;      ///< `kHeader`: the header of a message of items
    uint32_t offset;                 ///< in this item
    uint32_t motionJpeg = kNowhere;  ///< in the short block, if it differs from `block`
};

constexpr std::array<FieldPlace, DecodeMessage::kFieldCount> kFields{{
    {12, kHeader, 20},            // FeedbackNumber
    {16, kPicture, 0},            // Codec
    {kNowhere, kPicture, 4, 20},  // PictureFlags
    {24, kPicture, 8},            // Width
    {28, kPicture, 12},           // Height
    {88, kPicture, 16},           // BitstreamBytes
    {36, kPicture, 20},           // ReferenceBytes
    {kNowhere, kPicture, 24},     // TargetBytes
    {44, kPicture, 36},           // WorkBytes
    {kNowhere, kPicture, 40},     // AuxBytes
    {52, kPicture, 72},           // Pitch
    {72, kPicture, 76},           // AlignedHeight
    {kNowhere, kPicture, 164},    // HalfPitch
    {kNowhere, kPicture, 160},    // EngineMark
    {96, kPicture, 44},           // ParameterBytes
    {104, kPicture, 48},          // MacroblockBytes
    {112, kPicture, 100},         // LumaPitch
    {152, kPicture, 104},         // ChromaPitch
    {116, kPicture, 108},         // TileMode
    {156, kPicture, 112},         // TileInfo
    {120, kPicture, 116},         // TiledMark
    {124, kPicture, 120},         // StackedMark
    {144, kPicture, 128},         // LumaTiling
    {148, kPicture, 132},         // ChromaTiling
    {128, kPicture, 136},         // LumaOffset
    {132, kPicture, 140},         // BottomLumaOffset
    {136, kPicture, 144},         // ChromaOffset
    {140, kPicture, 148},         // BottomChromaOffset
    {3304, kOutput, 4},           // ScaledTarget
    {kNowhere, kOutput, 124},     // ScaledTileInfo
    {3428, kHeader, kNowhere},    // ScaledChromaTiling
    {3344, kOutput, 44},          // ScalerOn
    {3356, kOutput, 56},          // ScalerPhases
    {kNowhere, kOutput, 136},     // ScalerRows
    {kNowhere, kOutput, 144},     // ScalerRatios
    {3432, kOutput, 160},         // OutputOptions
    {3296, kHeader, kNowhere},    // ExplicitProfile
}};

/// Where a record lies in a message, in bytes.
struct RecordPlace {
    uint32_t itemBytes = 0;           ///< the size of an item with the record
    uint32_t blockOffset = kNowhere;  ///< in a message that is one block; `kNowhere`: only items have it
    uint32_t blockBytes = 0;          ///< the size there
};

constexpr RecordPlace PlaceOf(DecodeMessage::Record record) {
    constexpr uint32_t kCodecArea = 224;  // the offset of the codec's own record in a block
    using enum DecodeMessage::Record;
    switch (record) {
        case None:
            return {};
        case Picture:
            return {188};
        case Stream:
            return {68, 160, 64};
        case H264:
            return {1124, kCodecArea, 1124};
        case Vc1:
            return {36, kCodecArea, 36};
        case Mpeg2:
            return {160, kCodecArea, 160};
        case Mpeg4:
            return {216, kCodecArea, 216};
        case Hevc:
            return {276, kCodecArea, 276};
        case Vp9:
            return {116, kCodecArea, 116};
        case Output:
        case References:
            return {168};
        case Av1:
            return {3576};
        case ReferenceLayout:
            return {116};
    }
    return {};
}

constexpr uint32_t ItemTypeOf(DecodeMessage::Record record) {
    const bool isLayout = record == DecodeMessage::Record::ReferenceLayout;
    return static_cast<uint32_t>(isLayout ? DecodeMessage::Record::References : record);
}

/// Writes 32-bit words to the beginning of a buffer, as many as it has space for.
void Write(std::span<std::byte> buffer, std::initializer_list<uint32_t> words) {
    std::memcpy(buffer.data(), words.begin(), std::min(buffer.size(), words.size() * sizeof(uint32_t)));
}

}  // namespace

/// Makes the message for pictures, with everything but the values of fields and records.
DecodeMessage::DecodeMessage(Form form, EngineCodec codec, std::initializer_list<Record> records)
    : layout_(form == Form::Block                ? Layout::Block
              : codec == EngineCodec::MotionJpeg ? Layout::MotionJpeg
                                                 : Layout::Items) {
    if (layout_ == Layout::Block) {
        bytes_.resize(kBlockBytes);
        Write(bytes_, {kBlockBytes, kDecodeMessage});
        return;
    }
    const auto count = static_cast<uint32_t>(records.size());
    const uint32_t firstItem = kItemHeaderBytes + kItemEntryBytes * count + kItemGap;
    itemBytes_ = firstItem;
    for (const Record record : records) itemBytes_ += PlaceOf(record).itemBytes;
    if (layout_ == Layout::MotionJpeg) {
        bytes_.resize(kMotionJpegBytes);
        Write(bytes_, {kMotionJpegBytes, kDecodeMessage});
        return;
    }

    bytes_.resize(itemBytes_);
    Write(bytes_, {kItemMessageMark, itemBytes_, count, kDecodeMessage});
    uint32_t entry = kItemHeaderBytes, offset = firstItem;
    for (const Record record : records) {
        const uint32_t size = PlaceOf(record).itemBytes;
        Write(std::span(bytes_).subspan(entry), {ItemTypeOf(record), offset, size, 0});
        itemOffsets_[static_cast<size_t>(record)] = offset;
        entry += kItemEntryBytes;
        offset += size;
    }
}

void DecodeMessage::SetStreamHandle(uint32_t handle) {
    streamHandle_ = handle;
    // After the size and the type or, in a message of items, after the first four words.
    WriteWord(layout_ == Layout::Items ? 16 : 8, handle);
}

void DecodeMessage::Set(Field field, std::span<const uint32_t> values) {
    size_t offset = OffsetOf(field);
    if (offset == kNowhere) return;
    // The short block has this field at its end once more.
    constexpr size_t kEnd = kMotionJpegBytes - sizeof(uint32_t);
    if (layout_ == Layout::MotionJpeg && field == Field::TileInfo) WriteWord(kEnd, values[0]);
    for (const uint32_t value : values) {
        WriteWord(offset, value);
        offset += sizeof value;
    }
}

void DecodeMessage::SetBits(Field field, uint32_t bits, bool on) {
    const uint32_t offset = OffsetOf(field);
    if (offset == kNowhere) return;
    const uint32_t others = ReadWord(offset) & ~bits;
    WriteWord(offset, on ? others | bits : others);
}

void DecodeMessage::Place(Record record, std::span<const std::byte> bytes) {
    const RecordPlace place = PlaceOf(record);
    uint32_t offset = kNowhere, room = 0;
    if (layout_ == Layout::Block) {
        offset = place.blockOffset;
        room = place.blockBytes;
    } else if (Has(record)) {
        offset = itemOffsets_[static_cast<size_t>(record)];
        room = place.itemBytes;
    }
    if (offset != kNowhere) std::memcpy(&bytes_[offset], bytes.data(), std::min<size_t>(bytes.size(), room));
}

bool DecodeMessage::Has(Record record) const {
    if (layout_ == Layout::Block) return PlaceOf(record).blockOffset != kNowhere;
    return itemOffsets_[static_cast<size_t>(record)] != 0;
}

void DecodeMessage::WriteCreate(std::span<std::byte> buffer, const Opening& opening) const {
    const auto codec = static_cast<uint32_t>(opening.codec);
    std::ranges::fill(buffer, std::byte{});
    if (layout_ == Layout::Block) {
        Write(buffer, {kBlockBytes, kCreateMessage, streamHandle_, 0, codec, 0, 0, opening.width,
                       opening.height, 0, opening.referenceBytes});
        return;
    }
    // One item. In the header, the engine expects the size of the pictures' messages.
    constexpr uint32_t kCreateItem = 1, kItemAt = kItemHeaderBytes + kItemEntryBytes + kItemGap,
                       kItemBytes = 16;
    Write(buffer, {kItemMessageMark, itemBytes_, 1, kCreateMessage, streamHandle_, 0, kCreateItem, kItemAt,
                   kItemBytes});
    Write(buffer.subspan(kItemAt), {codec, opening.option, opening.width, opening.height});
}

void DecodeMessage::WriteDestroy(std::span<std::byte> buffer) const {
    std::ranges::fill(buffer, std::byte{});
    if (layout_ == Layout::Block) {
        Write(buffer, {kBlockBytes, kDestroyMessage, streamHandle_});
    } else {
        Write(buffer, {kItemMessageMark, itemBytes_, 1, kDestroyMessage, streamHandle_});
    }
}

/// Returns the offset of a field in the message, or `kNowhere` if the layout doesn't have it.
uint32_t DecodeMessage::OffsetOf(Field field) const {
    const FieldPlace& place = kFields[static_cast<size_t>(field)];
    switch (layout_) {
        case Layout::Block:
            return place.block;
        case Layout::MotionJpeg: {
            const uint32_t offset = place.motionJpeg != kNowhere ? place.motionJpeg : place.block;
            return offset < kMotionJpegBytes ? offset : kNowhere;
        }
        case Layout::Items:
            if (place.item == kHeader) return place.offset;
            return Has(place.item) ? itemOffsets_[static_cast<size_t>(place.item)] + place.offset : kNowhere;
    }
    return kNowhere;
}

void DecodeMessage::WriteWord(size_t offset, uint32_t value) {
    std::memcpy(&bytes_[offset], &value, sizeof value);
}

uint32_t DecodeMessage::ReadWord(size_t offset) const {
    uint32_t value = 0;
    std::memcpy(&value, &bytes_[offset], sizeof value);
    return value;
}

}  // namespace mmd
