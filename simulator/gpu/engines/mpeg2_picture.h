#pragma once

#include <map>
#include <optional>

#include "simulator/bitstream/mpeg2_syntax.h"
#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/engines/mpeg_program.h"

namespace sim {

/// Decodes the frames and fields of an MPEG-2 stream, of which the engine gets slices only: the headers are
/// made anew from each message, so that a wrong field spoils the picture.
class Mpeg2Picture {
public:
    /// A field has the height of one. Nothing for what can't be decoded and while a reference is missing. The
    /// planes live until the next call.
    std::optional<PlanarPicture> Decode(const MessageView& message, ByteView bitstream,
                                        Complaints& complaints);

private:
    std::optional<PlanarPicture> Run(const MpegRequest& request, const mpeg2::Sequence& sequence,
                                     const mpeg2::Picture& picture, ByteView bitstream);

    struct Size {
        uint32_t width, height;
        bool operator==(const Size&) const = default;
    };

    MpegProgram program_;
    std::map<uint32_t, Size> decoded_;  // the frames that surfaces hold, by surface
    /// Set while the other field of the last picture is missing.
    std::optional<mpeg2::Structure> firstField_;
    uint32_t target_ = 0;  // of the last picture
    std::vector<MpegImage> images_;
};

}  // namespace sim
