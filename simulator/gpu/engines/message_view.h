#pragma once

#include <optional>

#include "simulator/bitstream/bits.h"

namespace sim {

enum class MessageType : uint32_t { Create, Decode, Destroy };

/// The decode engine's numbers of codecs.
enum class Codec : uint32_t {
    H264 = 0,
    Vc1 = 1,
    Mpeg2Blocks = 2,  // the application parses the stream, and sends coefficients
    Mpeg2 = 3,
    Mpeg4 = 4,
    Vc1Blocks = 6,
    H264Next = 7,
    MotionJpeg = 8,
    Hevc = 16,
    Vp9 = 17,
    Av1 = 19,
};

/// Layout of a target's planes. Pitches are in elements: luma samples, and pairs of chroma samples. For
/// packed 4:2:2, which has only one plane, they are in pixels.
struct PlaneFields {
    uint32_t lumaPitch = 0, chromaPitch = 0;
    uint32_t lumaOffset = 0, chromaOffset = 0;  // bytes
};

/// How a target is tiled. Pitches of tiled targets may be in dwords.
struct TilingFields {
    uint32_t mode = 0;  // 0: linear
    uint32_t luma = 0, chroma = 0;
    bool isStacked = false;                               // each field is stored separately
    uint32_t otherLumaOffset = 0, otherChromaOffset = 0;  // of the second field, in bytes
};

/// Reads a message from the driver to the decode engine. There are two forms: older engines have all fields
/// at fixed offsets, newer ones a list of typed items.
class MessageView {
public:
    /// Returns nothing if the bytes are no message, or if they are fewer than it claims.
    static std::optional<MessageView> Open(ByteView bytes);

    MessageType Type() const { return static_cast<MessageType>(Get(kType)); }
    uint32_t StreamHandle() const { return Get(kStreamHandle); }
    uint32_t FeedbackNumber() const { return Get(kFeedbackNumber); }

    /// These three are in create and decode messages.
    Codec GetCodec() const;
    uint32_t Width() const;
    uint32_t Height() const;
    uint32_t BitstreamBytes() const { return Get(kBitstreamBytes); }
    /// If the application parses the stream: sizes of the picture's parameters and macroblocks.
    uint32_t ParameterBytes() const { return Get(kParameterBytes); }
    uint32_t MacroblockBytes() const { return Get(kMacroblockBytes); }

    PlaneFields Target() const;
    TilingFields Tiling() const;
    PlaneFields ScaledTarget() const;
    /// Size of the additional scaled output.
    uint32_t ScaledWidth() const { return ScaledSide(Width(), kWidthRatio); }
    uint32_t ScaledHeight() const { return ScaledSide(Height(), kHeightRatio); }

    /// The codec's picture record; empty if there is none.
    ByteView Record() const;
    /// Bit depth of the stream: the larger one of luma and chroma.
    uint32_t BitDepth() const;
    /// Whether ten-bit pictures are converted to eight bits.
    bool WantsEightBits() const;

private:
    /// Position of a field in both forms: its fixed offset, or item and offset in it. Item 0 is the message's
    /// header.
    struct Field {
        uint32_t fixed;
        uint32_t item, offset;
    };
    static constexpr uint32_t kNowhere = UINT32_MAX;
    static constexpr Field kType{4, 0, 12}, kStreamHandle{8, 0, 16}, kFeedbackNumber{12, 0, 20};
    static constexpr Field kCreateCodec{16, 1, 0}, kCreateWidth{28, 1, 8}, kCreateHeight{32, 1, 12};
    static constexpr Field kCodec{16, 2, 0}, kWidth{24, 2, 8}, kHeight{28, 2, 12}, kBitstreamBytes{88, 2, 16};
    static constexpr Field kParameterBytes{96, 2, 44}, kMacroblockBytes{104, 2, 48};
    static constexpr Field kLumaPitch{112, 2, 100}, kChromaPitch{152, 2, 104};
    static constexpr Field kLumaOffset{128, 2, 136}, kChromaOffset{136, 2, 144};
    static constexpr Field kTileMode{116, 2, 108}, kStacked{124, 2, 120};
    static constexpr Field kLumaTiling{144, 2, 128}, kChromaTiling{148, 2, 132};
    static constexpr Field kOtherLumaOffset{132, 2, 140}, kOtherChromaOffset{140, 2, 148};
    static constexpr Field kScaledLumaPitch{3304, 15, 4}, kScaledChromaPitch{3308, 15, 8};
    static constexpr Field kScaledLumaOffset{3324, 15, 24}, kScaledChromaOffset{3332, 15, 32};
    static constexpr Field kHeightRatio{kNowhere, 15, 148}, kWidthRatio{kNowhere, 15, 156};

    MessageView(ByteView bytes, bool hasItems) : bytes_(bytes), hasItems_(hasItems) {}
    uint32_t Get(const Field& field) const;
    uint32_t ScaledSide(uint32_t side, const Field& ratio) const;
    ByteView Item(uint32_t type) const;

    ByteView bytes_;
    bool hasItems_;
};

/// Reads a little-endian number at `offset`. Missing bytes count as 0.
uint32_t ReadU32(ByteView bytes, size_t offset);
uint32_t ReadU16(ByteView bytes, size_t offset);
uint32_t ReadU8(ByteView bytes, size_t offset);
int32_t ReadI32(ByteView bytes, size_t offset);
int32_t ReadI8(ByteView bytes, size_t offset);

}  // namespace sim
