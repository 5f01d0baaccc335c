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

/// The messages for a stream that the engine reads: one opens the stream, one is for each picture, one closes
/// the stream. The object keeps the message for pictures, and writes the other two on request.
///
/// A picture's message consists of fields (32-bit values) and records (structures, one of them the codec's).
/// The GPU decides where these lie:
///
/// - `Form::Block`: in a block of fixed size, where each has its offset,
/// - `Form::Items`: in a list of items, one for each record. `Record::Picture` has most of the fields. Motion
///   JPEG is an exception: the message for a picture is a block of its own kind, which is shorter.
///
/// Callers set the same fields and records for both forms. Those that a form doesn't have are ignored.
class DecodeMessage {
public:
    /// Records of a picture's message, by the engine's types of items. `ReferenceLayout` isn't such a type:
    /// its item has that of `References`.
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

    /// Fields of 32 bits. Some are the first of several in a row.
    enum class Field : uint8_t {
        FeedbackNumber,  ///< the application's number for the picture
        Codec,           ///< `EngineCodec`
        PictureFlags,    ///< `kInternalTargets`, `kExternalBuffer`
        Width,
        Height,
        // Bytes of the buffers that the engine gets with the message.
        BitstreamBytes,  ///< of the coefficients, if the application parses the bitstream itself
        ReferenceBytes,
        TargetBytes,
        WorkBytes,  ///< for the engine's own use; the size depends on the codec
        AuxBytes,   ///< for the engine's own use, too: 128 KiB or 0
        // The picture's size, aligned as the codec needs it.
        Pitch,
        AlignedHeight,
        HalfPitch,   ///< of chroma
        EngineMark,  ///< 1 for engines with `DecodeFeature::EngineMark`

        // Only if the application parses the bitstream itself.
        ParameterBytes,
        MacroblockBytes,

        // Where the planes of the target lie, and how they are tiled: see decode_target.cpp.
        LumaPitch,
        ChromaPitch,
        TileMode,     ///< the engine's number for the tiling, 0 for linear targets
        TileInfo,     ///< the swizzle mode, on GPUs that have these
        TiledMark,    ///< 4 for tiled targets, on GPUs without swizzle modes
        StackedMark,  ///< 1 if the top field's planes lie before those of the bottom field
        LumaTiling,   ///< codes for the shape of the plane's tiles
        ChromaTiling,
        LumaOffset,
        BottomLumaOffset,
        ChromaOffset,
        BottomChromaOffset,

        // The same for a target that the engine scales into. `ScaledTarget` is the first of ten fields: both
        // pitches, `TileMode`, both marks, the four offsets in the order above, and `LumaTiling`.
        ScaledTarget,
        ScaledTileInfo,
        ScaledChromaTiling,

        // How the engine scales: see `VldDecoderBase::WriteScalerFields`.
        ScalerOn,       ///< two fields, both 1 if the engine scales
        ScalerPhases,   ///< 17 fields with fixed values; what they mean isn't known
        ScalerRows,     ///< of macroblocks in the coded picture, with 12 fractional bits
        ScalerRatios,   ///< four fields, two for each direction
        OutputOptions,  ///< HEVC: `HevcPictureRecord::output` if the engine scales, else 0

        ExplicitProfile,  ///< 1 if the application chooses the profile (H.264, VC-1)
    };
    static constexpr size_t kFieldCount = static_cast<size_t>(Field::ExplicitProfile) + 1;

    /// Bits of `Field::PictureFlags`.
    static constexpr uint32_t kInternalTargets = 0x1;  ///< the message says where the references are
    static constexpr uint32_t kExternalBuffer = 0x20;  ///< the application has given a buffer for the engine

    enum class Form : uint8_t { Block, Items };

    /// The contents of the message that opens a stream.
    struct Opening {
        EngineCodec codec{};
        uint32_t option = 0;  ///< `DecodeConfig::performanceMode`, in the second byte; only in `Form::Items`
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t referenceBytes = 0;  ///< of the memory for reference pictures; only in `Form::Block`
    };

    /// `records` are those of the codec's pictures, in the order in which `Form::Items` lists them.
    DecodeMessage(Form form, EngineCodec codec, std::initializer_list<Record> records);

    /// The number by which the engine knows the stream. All of its messages have it.
    void SetStreamHandle(uint32_t handle);
    uint32_t StreamHandle() const { return streamHandle_; }

    void Set(Field field, uint32_t value) { Set(field, {&value, 1}); }
    /// Sets this field and those that follow it in the message.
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
    /// Where fields lie in a picture's message. `MotionJpeg` is the short block of `Form::Items`.
    enum class Layout : uint8_t { Block, Items, MotionJpeg };
    static constexpr uint32_t kNowhere = UINT32_MAX;  ///< offset of a field that the layout doesn't have

    uint32_t OffsetOf(Field field) const;

    const Layout layout_;
    uint32_t streamHandle_ = 0;
    uint32_t itemBytes_ = 0;  ///< size of a message with all items of a picture; 0 with `Form::Block`
    std::array<uint32_t, 19> itemOffsets_{};  ///< by record; 0: the message has no such item
    std::vector<std::byte> bytes_;            ///< see `Bytes`
};

}  // namespace mmd
