#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

namespace mmd {

/// The decode engine's numbers for codecs. With `Idct`, the application parses the bitstream itself.
enum class EngineCodec : uint32_t {
    H264 = 0,
    Vc1 = 1,
    Mpeg2Idct = 2,
    Mpeg2 = 3,
    Mpeg4 = 4,
    Vc1Idct = 6,
    NewH264 = 7,  ///< H.264 on GPUs with the newer engine for it
    MotionJpeg = 8,
    Hevc = 16,
    Vp9 = 17,
    Av1 = 19,
};

/// Messages for the engine: one opens a stream, one is for each picture, one closes it. They have two forms:
///
/// - a block of fixed size, where each field has its offset,
/// - a list of items, each with a type and a record. Only Motion JPEG then has a short block, too.
///
/// Callers set fields and records, whatever the form. What the form has no place for is ignored.
class DecodeMessage {
public:
    /// Records of a picture's message: engine item types, but `ReferenceLayout` has that of `References`.
    enum class Record : uint8_t {
        None = 0,     ///< an empty item
        Picture = 2,  ///< fields that all codecs have
        Stream = 3,   ///< the same for all pictures of a stream
        H264 = 6,
        Vc1 = 7,
        Mpeg2 = 10,
        Mpeg4 = 11,
        Hevc = 13,
        Vp9 = 14,
        Output = 15,      ///< how the engine scales pictures while it writes them
        References = 16,  ///< `InternalTargets::Record`: surfaces of the references
        Av1 = 17,
        ReferenceLayout = 18,  ///< how references lie in one piece of memory
    };

    /// Fields of 32 bits. Some stand for several in a row.
    enum class Field : uint8_t {
        FeedbackNumber,  ///< by which the application has numbered the picture
        Codec,           ///< `EngineCodec`
        PictureFlags,    ///< `kInternalTargets`, `kExternalBuffer`
        Width,
        Height,
        // Sizes of the buffers that belong to the message.
        BitstreamBytes,  ///< or those of the coefficients, if the application parses the bitstream itself
        ReferenceBytes,
        TargetBytes,
        WorkBytes,
        AuxBytes,
        // The picture's size, aligned as the codec needs it.
        Pitch,
        AlignedHeight,
        HalfPitch,   ///< of chroma
        EngineMark,  ///< 1 for engines with `DecodeFeature::EngineMark`; its use isn't known

        // Only if the application parses the bitstream itself.
        ParameterBytes,
        MacroblockBytes,

        // Where the planes of the target lie, and how they are tiled: see decode_target.cpp.
        LumaPitch,
        ChromaPitch,
        TileMode,
        TileInfo,
        TiledMark,
        StackedMark,
        LumaTiling,
        ChromaTiling,
        LumaOffset,
        BottomLumaOffset,
        ChromaOffset,
        BottomChromaOffset,

        // The same if the engine scales into the target. The first one stands for ten fields: both pitches,
        // tile mode, both marks, the four offsets in the order above, and the tiling of luma.
        ScaledTarget,
        ScaledTileInfo,
        ScaledChromaTiling,

        // How the engine scales (`VldDecoderBase::WriteScalerFields`).
        ScalerOn,       ///< two fields: 1 if it does
        ScalerPhases,   ///< 17 fields
        ScalerRows,     ///< of macroblocks
        ScalerRatios,   ///< four fields, two for each direction
        OutputOptions,  ///< a byte each: the codec's `Output` record, if the engine scales

        ExplicitProfile,  ///< 1 if the application chooses the profile (H.264, VC-1)
    };
    static constexpr size_t kFieldCount = static_cast<size_t>(Field::ExplicitProfile) + 1;

    /// Bits of `Field::PictureFlags`.
    static constexpr uint32_t kInternalTargets = 0x1;  ///< the message says where the references are
    static constexpr uint32_t kExternalBuffer = 0x20;  ///< `DecodeBuffer::External` is used

    enum class Form : uint8_t { Block, Items };

    /// The contents of the message that opens a stream.
    struct Opening {
        EngineCodec codec{};
        uint32_t option = 0;  ///< H.264, HEVC: `DecodeConfig::performanceMode`, in the second byte
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t referenceBytes = 0;  ///< of the memory for reference pictures; only in `Form::Block`
    };

    /// `records` are those of the codec's pictures, in the order of their items.
    DecodeMessage(Form form, EngineCodec codec, std::initializer_list<Record> records);

    /// The number by which the engine knows the stream. All of its messages have it.
    void SetStreamHandle(uint32_t handle);
    uint32_t StreamHandle() const { return streamHandle_; }

    void Set(Field field, uint32_t value) { Set(field, {&value, 1}); }
    /// Sets this field and those after it.
    void Set(Field field, std::span<const uint32_t> values);
    void Set(Field field, std::initializer_list<uint32_t> values) {
        Set(field, std::span(values.begin(), values.size()));
    }
    /// Sets or clears some bits of a field, and leaves the others as they are.
    void SetBits(Field field, uint32_t bits, bool on);
    /// Copies a record into the message, but no more bytes than it has space for.
    void Place(Record record, std::span<const std::byte> bytes);
    /// Whether the message has a place for the record.
    bool Has(Record record) const;

    /// Returns the message for a picture as the engine reads it. Fields keep their values until set again.
    std::span<const std::byte> Bytes() const { return bytes_; }
    /// The size of a buffer that can hold each of the three messages.
    uint32_t BufferBytes() const {
        return itemBytes_ != 0 ? itemBytes_ : static_cast<uint32_t>(bytes_.size());
    }

    // Write the message that opens or closes the stream into a buffer of `BufferBytes`.
    void WriteCreate(std::span<std::byte> buffer, const Opening& opening) const;
    void WriteDestroy(std::span<std::byte> buffer) const;

private:
    enum class Layout : uint8_t { Block, Items, MotionJpeg };  ///< `MotionJpeg`: the short block
    static constexpr uint32_t kNowhere = UINT32_MAX;           ///< the offset of what the layout doesn't have

    uint32_t OffsetOf(Field field) const;
    void WriteWord(size_t offset, uint32_t value);
    uint32_t ReadWord(size_t offset) const;

    const Layout layout_;
    uint32_t streamHandle_ = 0;
    uint32_t itemBytes_ = 0;  ///< of a picture's message with `Form::Items`; 0 with `Form::Block`
    std::array<uint32_t, 19> itemOffsets_{};  ///< by record; 0: the message has no such item
    std::vector<std::byte> bytes_;            ///< see `Bytes`
};

}  // namespace mmd
