#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

namespace mmd {

/// The decode engine's numbers for codecs.
enum class EngineCodec : uint32_t {
    H264 = 0,
    Vc1 = 1,
    Mpeg2Idct = 2,
    Mpeg2 = 3,
    Mpeg4 = 4,
    Vc1Idct = 6,
    NewH264 = 7,
    MotionJpeg = 8,
    Hevc = 16,
    Vp9 = 17,
    Av1 = 19,
};

/// The messages that a stream sends to the decode engine: one opens it, one goes with each picture, one
/// closes it. GPUs know them in one of two forms, a block where every field has its place or a list of typed
/// items; Motion JPEG has a short block of its own where others have items. Codecs name fields and records
/// and never see the difference: what a form has no place for is left out.
class DecodeMessage {
public:
    /// The parts that a picture's message is made of. The numbers are the engine's item types, as far as
    /// these differ.
    enum class Record : uint8_t {
        None = 0,  ///< an empty item
        Picture = 2,
        Stream = 3,
        H264 = 6,
        Vc1 = 7,
        Mpeg2 = 10,
        Mpeg4 = 11,
        Hevc = 13,
        Vp9 = 14,
        Output = 15,
        References = 16,  ///< where each reference picture is
        Av1 = 17,
        ReferenceLayout = 18,  ///< how they lie in one piece of memory; an item like `References`
    };

    /// Words of the message. Those that stand in a row are named by their first.
    enum class Field : uint8_t {
        FeedbackNumber,
        Codec,
        PictureFlags,
        Width,
        Height,
        BitstreamBytes,
        ReferenceBytes,
        TargetBytes,
        WorkBytes,
        AuxBytes,
        Pitch,  ///< the width, aligned as the codec needs it
        AlignedHeight,
        HalfPitch,
        EngineMark,  ///< 1 for the engines that want it

        // Where the application parses the stream: what lies in the buffers for it.
        ParameterBytes,
        MacroblockBytes,

        // Where the planes of the target lie. Stacked targets have a second pair of offsets.
        LumaPitch,
        ChromaPitch,
        TileMode,
        TileInfo,
        TiledMark,
        StackedMark,
        LumaTiling,
        ChromaTiling,
        LumaOffset,
        WholeLumaOffset,
        ChromaOffset,
        WholeChromaOffset,

        // The same of the scaled target. The first is a row of ten words: pitches, tile mode, both marks, the
        // four offsets in the order above, tiling of the luma plane.
        ScaledTarget,
        ScaledTileInfo,
        ScaledChromaTiling,

        // How the engine scales.
        ScalerOn,       ///< two words
        ScalerPhases,   ///< seventeen words
        ScalerRows,     ///< one word
        ScalerRatios,   ///< four words
        OutputOptions,  ///< four flags of a byte each

        ExplicitProfile,
    };
    static constexpr size_t kFieldCount = static_cast<size_t>(Field::ExplicitProfile) + 1;

    /// Bits of `Field::PictureFlags`.
    static constexpr uint32_t kInternalTargets = 0x1;
    static constexpr uint32_t kExternalBuffer = 0x20;

    enum class Form : uint8_t { Block, Items };

    /// What opens a stream.
    struct Opening {
        EngineCodec codec{};
        uint32_t option = 0;  ///< the codec's own
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t referenceBytes = 0;
    };

    /// `records` are the items of the codec's messages, in their order.
    DecodeMessage(Form form, EngineCodec codec, std::initializer_list<Record> records);

    void SetStreamHandle(uint32_t handle);
    uint32_t StreamHandle() const { return streamHandle_; }

    void Set(Field field, uint32_t value) { Set(field, {&value, 1}); }
    /// Words in a row, from the field on.
    void Set(Field field, std::span<const uint32_t> values);
    void Set(Field field, std::initializer_list<uint32_t> values) {
        Set(field, std::span(values.begin(), values.size()));
    }
    /// Switches bits on or off and leaves the others as they are.
    void SetBits(Field field, uint32_t bits, bool on);
    /// Copies a record whole; at most as many bytes as it has.
    void Place(Record record, std::span<const std::byte> bytes);
    bool Has(Record record) const;

    /// The picture's message as the engine reads it. Fields keep their values from picture to picture.
    std::span<const std::byte> Bytes() const { return bytes_; }
    /// What a buffer for any of the stream's messages must hold.
    uint32_t BufferBytes() const {
        return itemBytes_ != 0 ? itemBytes_ : static_cast<uint32_t>(bytes_.size());
    }

    /// Fill a buffer of `BufferBytes` with one of the other two messages.
    void WriteCreate(std::span<std::byte> buffer, const Opening& opening) const;
    void WriteDestroy(std::span<std::byte> buffer) const;

private:
    enum class Layout : uint8_t { Block, Items, MotionJpeg };
    static constexpr uint32_t kNowhere = UINT32_MAX;

    uint32_t OffsetOf(Field field) const;
    void WriteWord(size_t offset, uint32_t value);
    uint32_t ReadWord(size_t offset) const;

    const Layout layout_;
    uint32_t streamHandle_ = 0;
    uint32_t itemBytes_ = 0;                  ///< of a picture's message made of items; 0 in the other form
    std::array<uint32_t, 19> itemOffsets_{};  ///< by record; 0: the message has no such item
    std::vector<std::byte> bytes_;
};

}  // namespace mmd
