#pragma once

#include <array>
#include <memory>
#include <optional>

#include "simulator/bitstream/vp9_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/decode_target.h"

struct vpx_codec_ctx;
struct vpx_image;

namespace sim {

/// Decodes the pictures of one VP9 stream. The header of each frame is made anew from the message, so that a
/// wrong field spoils the picture; the rest of the frame stays as it is.
class Vp9Picture {
public:
    Vp9Picture();
    ~Vp9Picture();
    Vp9Picture(const Vp9Picture&) = delete;
    Vp9Picture& operator=(const Vp9Picture&) = delete;

    /// `segments` is the buffer that holds the segments' features. Nothing for pictures that the decoder
    /// can't make out and for those that need one it never had. The planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream, ByteView segments,
                                        Complaints& complaints);

private:
    static constexpr uint32_t kNoSurface = 0x7F;
    /// Only from this slot pictures can be fetched that aren't shown.
    static constexpr size_t kHiddenSlot = 0;

    bool FindReferences(ByteView record, vp9::FrameHeader& header) const;
    /// Where the picture goes: a bit for each slot. 0: there is none left.
    uint32_t ChooseSlots(ByteView record, const vp9::FrameHeader& coded) const;
    bool FindFilterDeltas(ByteView record, vp9::FrameHeader& header) const;
    /// Tells the decoder what an application did on its own: it showed a picture that had been hidden.
    void ShowHidden();
    const vpx_image* Run(ByteView frame);
    const vpx_image* FetchHidden(const vp9::FrameHeader& header);

    std::unique_ptr<vpx_codec_ctx> decoder_;
    std::unique_ptr<vpx_image, void (*)(vpx_image*)> hidden_;  // the latest picture that isn't shown
    std::array<uint32_t, 8>
        surfaces_;  // whose pictures the decoder has in its slots; not those of the stream
    bool lastShown_ = true;
};

}  // namespace sim
