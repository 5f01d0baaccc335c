#pragma once

#include <cstdint>
#include <span>

#include "decode/decode_environment.h"
#include "decode/decode_submission.h"
#include "decode/host_buffer.h"
#include "gpu/codec_flag.h"

namespace mmd {

class VideoSurface;

/// Writes what goes into the decode engine and comes out of it as files into the log folder. The debug levels
/// of decoding have a switch for each kind of file. What can't be written is left out: decoding never
/// notices. `picture` is the session's number; streams that are at the same number overwrite each other's
/// files.
class DecodeDumper {
public:
    explicit DecodeDumper(const DecodeEnvironment& environment) : environment_(environment) {}

    void SetCodec(CodecFlag codec) { codec_ = codec; }

    /// The application's buffers. The last call for a picture wins.
    void DumpHostBuffers(std::span<const HostBuffer> buffers, uint32_t picture) const;
    /// The message and the buffers that go with it.
    void DumpSubmission(const DecodeSubmission& submission, uint32_t picture) const;
    void DumpCreateMessage(VideoSurface* message, uint32_t streamHandle) const;
    void DumpDestroyMessage(VideoSurface* message, uint32_t streamHandle) const;
    /// What the firmware has logged, behind what the file has already. Waits for the engine, as do the next
    /// two.
    void DumpFeedbackLog(VideoSurface* feedback, uint32_t picture) const;
    void DumpDecodedPicture(VideoSurface* target, uint32_t picture) const;
    void DumpReferencePicture(VideoSurface* references, uint32_t picture) const;

private:
    const DecodeEnvironment environment_;
    CodecFlag codec_ = CodecFlag::None;
};

}  // namespace mmd
