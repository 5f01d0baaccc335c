#pragma once

#include <optional>

#include "simulator/bitstream/bits.h"

namespace sim {

enum class MessageType : uint32_t { Create, Decode, Destroy };

/// The codec numbers of the decode engine.
enum class Codec : uint32_t {
    H264 = 0,
    Vc1 = 1,
    Mpeg2Blocks = 2,  // the host parses the stream and sends coefficients
    Mpeg2 = 3,
    Mpeg4 = 4,
    Vc1Blocks = 6,
    H264Next = 7,
    MotionJpeg = 8,
    Hevc = 16,
    Vp9 = 17,
    Av1 = 19,
};

/// Where a message says that the planes of a target lie. Pitches count elements: luma samples, pairs of
/// chroma samples; for packed 4:2:2 pictures, which have no second plane of their own, pixels.
struct PlaneFields {
    uint32_t lumaPitch = 0, chromaPitch = 0;
    uint32_t lumaOffset = 0, chromaOffset = 0;  // bytes
};

/// How a target is tiled. Pitches of tiled targets may count dwords.
struct TilingFields {
    uint32_t mode = 0;  // 0: not at all
    uint32_t luma = 0, chroma = 0;
    bool isStacked = false;                               // the lines of a field lie together
    uint32_t otherLumaOffset = 0, otherChromaOffset = 0;  // of the second field, in bytes
};

/// Reads a message to the decode engine. The fixed form, where every field has its place, and the form made
/// of typed items answer to the same names.
class MessageView {
public:
    /// Nothing when the bytes hold neither form, or less than they claim.
    static std::optional<MessageView> Open(ByteView bytes);

    MessageType Type() const { return static_cast<MessageType>(Get(kType)); }
    uint32_t StreamHandle() const { return Get(kStreamHandle); }
    uint32_t FeedbackNumber() const { return Get(kFeedbackNumber); }

    /// The next three serve create and decode messages.
    Codec GetCodec() const;
    uint32_t Width() const;
    uint32_t Height() const;
    uint32_t BitstreamBytes() const { return Get(kBitstreamBytes); }
    /// Where the host parses the stream: sizes of what it says about the picture and its macroblocks.
    uint32_t ParameterBytes() const { return Get(kParameterBytes); }
    uint32_t MacroblockBytes() const { return Get(kMacroblockBytes); }

    PlaneFields Target() const;
    TilingFields Tiling() const;
    PlaneFields ScaledTarget() const;
    /// Sides of the scaled picture.
    uint32_t ScaledWidth() const { return ScaledSide(Width(), kWidthRatio); }
    uint32_t ScaledHeight() const { return ScaledSide(Height(), kHeightRatio); }

    /// The codec's own record; empty when the message has none.
    ByteView Record() const;
    /// The larger one of luma and chroma.
    uint32_t BitDepth() const;
    /// Whatever the stream has, its pictures come out with eight.
    bool WantsEightBits() const;

private:
    /// The same word in both forms; item 0 stands for the message's header.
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

/// The little-endian number at `offset`; bytes behind the end count as zeros.
uint32_t ReadU32(ByteView bytes, size_t offset);
uint32_t ReadU16(ByteView bytes, size_t offset);
uint32_t ReadU8(ByteView bytes, size_t offset);
int32_t ReadI32(ByteView bytes, size_t offset);
int32_t ReadI8(ByteView bytes, size_t offset);

}  // namespace sim
