#include "decode/decode_message.h"

#include <algorithm>
#include <cstring>

#include "services/bytes.h"

namespace mmd {
namespace {

// A block begins with its size, its `MessageType` and the stream's handle.
constexpr uint32_t kBlockBytes = 3556, kMotionJpegBytes = 164;
constexpr size_t kHandleInBlock = 8;
// A message of items begins with a header: the mark, the message's size, the number of items, `MessageType`,
// the stream's handle, and the feedback number. A directory follows, with an entry for each item (its type,
// its offset, its size, and 0), then a gap, then the items. All sizes and offsets are in bytes.
constexpr uint32_t kItemMessageMark = 40;
constexpr uint32_t kItemHeaderBytes = 24, kItemEntryBytes = 16, kItemGap = 16;
constexpr size_t kHandleInItemHeader = 16;

enum MessageType : uint32_t { kCreateMessage = 0, kDecodeMessage = 1, kDestroyMessage = 2 };

constexpr uint32_t kNowhere = UINT32_MAX;
constexpr auto kHeader = DecodeMessage::Record::None, kPicture = DecodeMessage::Record::Picture,
               kOutput = DecodeMessage::Record::Output;

/// The offsets of a field in each layout, in bytes; `kNowhere` if the layout doesn't have it.
struct FieldPlace {
    uint32_t block;
    DecodeMessage::Record item;      ///< `kHeader`: the header of a message of items
    uint32_t offset;                 ///< in this item
    uint32_t motionJpeg = kNowhere;  ///< in the short block of Motion JPEG; `kNowhere`: the same as `block`
};

/// A field that only blocks have.
constexpr FieldPlace InBlock(uint32_t offset) { return {offset, kHeader, kNowhere}; }

/// By `Field`, as the comments say. The columns are those of `FieldPlace`.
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
    InBlock(3428),                // ScaledChromaTiling
    {3344, kOutput, 44},          // ScalerOn
    {3356, kOutput, 56},          // ScalerPhases
    {kNowhere, kOutput, 136},     // ScalerRows
    {kNowhere, kOutput, 144},     // ScalerRatios
    {3432, kOutput, 160},         // OutputOptions
    InBlock(3296),                // ExplicitProfile
}};

/// Where a record lies in a message, and the space for it there, in bytes.
struct RecordPlace {
    DecodeMessage::Record record;
    uint32_t itemBytes;               ///< size of the record's item
    uint32_t blockOffset = kNowhere;  ///< in a message that is one block; `kNowhere`: that has no such record
    uint32_t blockBytes = 0;          ///< space for the record in a block
};

// The engine expects these sizes. Where a record is a struct, they are the struct's.
constexpr uint32_t kCodecArea = 224;  // the offset of the codec's own record in a block
constexpr RecordPlace kPlaces[] = {
    {DecodeMessage::Record::None, 0},
    {DecodeMessage::Record::Picture, 188},
    {DecodeMessage::Record::Stream, 68, 160, 64},  // blocks have no space for the record's last word
    {DecodeMessage::Record::H264, 1124, kCodecArea, 1124},
    {DecodeMessage::Record::Vc1, 36, kCodecArea, 36},
    {DecodeMessage::Record::Mpeg2, 160, kCodecArea, 160},
    {DecodeMessage::Record::Mpeg4, 216, kCodecArea, 216},
    {DecodeMessage::Record::Hevc, 276, kCodecArea, 276},
    {DecodeMessage::Record::Vp9, 116, kCodecArea, 116},
    {DecodeMessage::Record::Output, 168},
    {DecodeMessage::Record::References, 168},
    {DecodeMessage::Record::Av1, 3576},
    {DecodeMessage::Record::ReferenceLayout, 116},
};

const RecordPlace& PlaceOf(DecodeMessage::Record record) {
    return *std::ranges::find(kPlaces, record, &RecordPlace::record);
}

/// Returns the engine's number for the type of a record's item.
constexpr uint32_t ItemTypeOf(DecodeMessage::Record record) {
    const bool isLayout = record == DecodeMessage::Record::ReferenceLayout;
    return static_cast<uint32_t>(isLayout ? DecodeMessage::Record::References : record);
}

/// Writes 32-bit words to the beginning of a buffer, as many as it has space for.
void Write(std::span<std::byte> buffer, std::initializer_list<uint32_t> words) {
    std::memcpy(buffer.data(), words.begin(), std::min(buffer.size(), words.size() * sizeof(uint32_t)));
}

}  // namespace

/// Makes the message for pictures. The values of its fields and records are still 0.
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
    // The messages that open and close streams are items also with Motion JPEG, and need `itemBytes_`.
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
    Put(bytes_, layout_ == Layout::Items ? kHandleInItemHeader : kHandleInBlock, handle);
}

void DecodeMessage::Set(Field field, std::span<const uint32_t> values) {
    size_t offset = OffsetOf(field);
    if (offset == kNowhere) return;
    // The short block has `TileInfo` twice: its last word repeats it.
    constexpr size_t kLastWord = kMotionJpegBytes - sizeof(uint32_t);
    if (layout_ == Layout::MotionJpeg && field == Field::TileInfo) Put(bytes_, kLastWord, values[0]);
    for (const uint32_t value : values) {
        Put(bytes_, offset, value);
        offset += sizeof value;
    }
}

void DecodeMessage::SetBits(Field field, uint32_t bits, bool on) {
    const uint32_t offset = OffsetOf(field);
    if (offset == kNowhere) return;
    const uint32_t others = At<uint32_t>(bytes_, offset) & ~bits;
    Put(bytes_, offset, on ? others | bits : others);
}

void DecodeMessage::Place(Record record, std::span<const std::byte> bytes) {
    const RecordPlace& place = PlaceOf(record);
    uint32_t offset = kNowhere, space = 0;
    if (layout_ == Layout::Block) {
        offset = place.blockOffset;
        space = place.blockBytes;
    } else if (Has(record)) {
        offset = itemOffsets_[static_cast<size_t>(record)];
        space = place.itemBytes;
    }
    if (offset != kNowhere) std::memcpy(&bytes_[offset], bytes.data(), std::min<size_t>(bytes.size(), space));
}

bool DecodeMessage::Has(Record record) const {
    if (layout_ == Layout::Block) return PlaceOf(record).blockOffset != kNowhere;
    return itemOffsets_[static_cast<size_t>(record)] != 0;
}

void DecodeMessage::WriteCreate(std::span<std::byte> buffer, const Opening& opening) const {
    const auto codec = static_cast<uint32_t>(opening.codec);
    std::ranges::fill(buffer, std::byte{});
    if (layout_ == Layout::Block) {
        constexpr uint32_t kUnused = 0;
        Write(buffer, {kBlockBytes, kCreateMessage, streamHandle_, kUnused, codec, kUnused, kUnused,
                       opening.width, opening.height, kUnused, opening.referenceBytes});
        return;
    }
    // The message has one item, but its header has the size of a picture's message.
    constexpr uint32_t kItemCount = 1, kItemType = 1, kItemBytes = 16;
    constexpr uint32_t kItemOffset = kItemHeaderBytes + kItemEntryBytes + kItemGap;
    Write(buffer, {kItemMessageMark, itemBytes_, kItemCount, kCreateMessage, streamHandle_});
    Write(buffer.subspan(kItemHeaderBytes), {kItemType, kItemOffset, kItemBytes});
    Write(buffer.subspan(kItemOffset), {codec, opening.option, opening.width, opening.height});
}

void DecodeMessage::WriteDestroy(std::span<std::byte> buffer) const {
    std::ranges::fill(buffer, std::byte{});
    if (layout_ == Layout::Block) {
        Write(buffer, {kBlockBytes, kDestroyMessage, streamHandle_});
    } else {
        constexpr uint32_t kItemCount = 1;  // an empty item
        Write(buffer, {kItemMessageMark, itemBytes_, kItemCount, kDestroyMessage, streamHandle_});
    }
}

/// Returns the offset of a field in a picture's message, or `kNowhere` if the layout doesn't have it.
uint32_t DecodeMessage::OffsetOf(Field field) const {
    const FieldPlace& place = kFields[static_cast<size_t>(field)];
    switch (layout_) {
        case Layout::Block: return place.block;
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

}  // namespace mmd
