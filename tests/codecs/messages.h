#pragma once

#include "simulator/gpu/engines/message_view.h"
#include "simulator/player/h264_clip.h"
#include "simulator/player/hevc_clip.h"

/// Messages to the decode engine, written field by field.

/// The two forms in which a message can reach the engine.
enum class Form { Fixed, Items };

struct MessageContent {
    sim::MessageType type = sim::MessageType::Decode;
    uint32_t streamHandle = 1, feedbackNumber = 0;
    sim::Codec codec{};
    uint32_t width = 0, height = 0, bitstreamBytes = 0;
    sim::PlaneFields target, scaledTarget;
    uint32_t scaledWidth = 0, scaledHeight = 0;
    sim::ByteList record;
};

sim::ByteList WriteMessage(Form form, const MessageContent& content);

/// What a host tells about one picture of a clip: codec, size and picture record.
MessageContent Describe(const sim::H264Clip& clip, size_t picture);
MessageContent Describe(const sim::HevcClip& clip, size_t picture);
/// The scaling lists as they come in a buffer of their own.
sim::ByteList Matrices(const sim::H264Clip::Picture& picture);
sim::ByteList Matrices(const sim::HevcClip::Picture& picture);

/// Slices behind each other as in the engine's bitstream buffer, filled up with zeros to 128 bytes.
sim::ByteList WriteBitstream(const std::vector<sim::ByteView>& slices);

void PutU32(sim::ByteList& bytes, size_t offset, uint32_t value);
void PutU16(sim::ByteList& bytes, size_t offset, uint32_t value);
void PutU8(sim::ByteList& bytes, size_t offset, uint32_t value);
