#pragma once

#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/h264_clip.h"
#include "simulator/player/hevc_clip.h"

// Writes messages to the simulated decode engine field by field, as the driver does, but without the driver's
// code.

/// The two layouts of messages: fields at fixed offsets, or a list of items.
enum class Form { Fixed, Items };

/// What a message says.
struct MessageContent {
    sim::MessageType type = sim::MessageType::Decode;
    uint32_t streamHandle = 1, feedbackNumber = 0;
    sim::Codec codec{};
    uint32_t width = 0, height = 0, bitstreamBytes = 0;
    sim::PlaneFields target, scaledTarget;
    uint32_t scaledWidth = 0, scaledHeight = 0;
    sim::ByteList record;  ///< the picture's parameters in the layout of its codec
};

sim::ByteList WriteMessage(Form form, const MessageContent& content);

/// Returns the codec, the size and the record of one picture of a clip.
MessageContent Describe(const sim::H264Clip& clip, size_t picture);
MessageContent Describe(const sim::HevcClip& clip, size_t picture);
/// The scaling lists, as in their separate buffer.
sim::ByteList Matrices(const sim::H264Clip::Picture& picture);
sim::ByteList Matrices(const sim::HevcClip::Picture& picture);

/// The slices one after the other, as in the engine's bitstream buffer, padded with zeros to 128 bytes.
sim::ByteList WriteBitstream(const std::vector<sim::ByteView>& slices);

// Write a little-endian value at an offset, in bytes. Longer lists than before get zeros in between.
void PutU32(sim::ByteList& bytes, size_t offset, uint32_t value);
void PutU16(sim::ByteList& bytes, size_t offset, uint32_t value);
void PutU8(sim::ByteList& bytes, size_t offset, uint32_t value);
