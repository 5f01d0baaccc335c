#pragma once

#include <cstdint>
#include <span>

#include "decode/decode_environment.h"
#include "decode/decode_submission.h"
#include "decode/host_buffer.h"
#include "gpu/codec_flag.h"

namespace mmd {

class VideoSurface;

/// Writes the engine's input and output to files in the log folder, for debugging. Each kind of file has a
/// switch in the debug levels of decoding (`IsWimLogLevelEnabled`). Files that can't be written are left out.
/// `picture`, a session's number of a picture, is in the files' names: sessions overwrite each other's files.
class DecodeDumper {
public:
    explicit DecodeDumper(const DecodeEnvironment& environment) : environment_(environment) {}

    void SetCodec(CodecFlag codec) { codec_ = codec; }

    /// Writes the buffers that the application has sent, the last one of each kind.
    void DumpHostBuffers(std::span<const HostBuffer> buffers, uint32_t picture) const;
    /// Writes a message and its buffers.
    void DumpSubmission(const DecodeSubmission& submission, uint32_t picture) const;
    /// Writes the message that opens a stream or, unless `opens` is set, the one that closes it.
    void DumpStreamMessage(VideoSurface* message, uint32_t streamHandle, bool opens) const;
    // These wait for the engine.
    /// Appends what the engine's firmware has logged.
    void DumpFeedbackLog(VideoSurface* feedback, uint32_t picture) const;
    void DumpDecodedPicture(VideoSurface* target, uint32_t picture) const;
    void DumpReferencePicture(VideoSurface* references, uint32_t picture) const;

private:
    const DecodeEnvironment environment_;
    CodecFlag codec_ = CodecFlag::None;
};

}  // namespace mmd
