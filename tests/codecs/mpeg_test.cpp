#include <gmock/gmock.h>

#include "codecs/messages.h"
#include "codecs/surface.h"
#include "simulator/gpu/engines/mpeg2_picture.h"
#include "simulator/gpu/engines/mpeg4_picture.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/mpeg2_clip.h"
#include "simulator/player/mpeg4_clip.h"

namespace mmd::mpeg_test {
namespace {

using sim::ByteList;
using sim::ByteView;
using sim::Complaints;
using sim::Frame;

/// In place of a reference's surface: the picture has no such reference.
constexpr uint32_t kNone = 0xFFFF;

void PutMatrix(ByteList& record, size_t offset, const std::optional<std::array<uint8_t, 64>>& matrix) {
    if (!matrix) return;
    for (size_t i = 0; i < matrix->size(); ++i) PutU8(record, offset + i, (*matrix)[i]);
}

// The pictures of a codec, and how the driver describes them. `record` is the engine's record for the codec,
// in which each value lies at the offset that the engine expects.

struct Mpeg2 {
    using Clip = sim::Mpeg2Clip;
    using Decoder = sim::Mpeg2Picture;
    /// Decoders may round differently, and errors accumulate.
    static int Tolerance(const Clip::Picture&) { return 3; }
    /// The parts of the bitstream that begin with a start code.
    static std::vector<ByteView> Units(const Clip::Picture& picture) { return picture.slices; }

    static MessageContent Describe(const Clip::Picture& picture) {
        const sim::mpeg2::Picture& header = picture.header;
        const sim::mpeg2::Matrices& matrices = picture.sequence.matrices;
        ByteList record(160);
        PutU32(record, 0, picture.surface);
        PutU32(record, 4, picture.forward.value_or(kNone));
        PutU32(record, 8, picture.backward.value_or(kNone));
        PutU8(record, 12, matrices.intra.has_value());
        PutU8(record, 13, matrices.inter.has_value());
        PutMatrix(record, 16, matrices.intra);
        PutMatrix(record, 80, matrices.inter);
        PutU8(record, 145, 1);  // chroma_format: 4:2:0
        PutU8(record, 146, static_cast<uint32_t>(header.type));
        for (size_t i = 0; i < 4; ++i) PutU8(record, 148 + i, header.fCodes[i]);
        const uint32_t tools[] = {header.intraDcPrecision,   static_cast<uint32_t>(header.structure),
                                  header.topFieldFirst,      header.framePredictionAndDct,
                                  header.concealmentVectors, header.nonlinearQuantizer,
                                  header.intraVlcFormat,     header.alternateScan};
        for (size_t i = 0; i < std::size(tools); ++i) PutU8(record, 152 + i, tools[i]);
        MessageContent content;
        content.codec = sim::Codec::Mpeg2;
        content.width = picture.sequence.width;
        content.height = picture.sequence.height / (IsField(picture) ? 2 : 1);
        content.record = record;
        return content;
    }
    static bool IsField(const Clip::Picture& picture) {
        return picture.header.structure != sim::mpeg2::Structure::Frame;
    }
    static bool IsBottom(const Clip::Picture& picture) {
        return picture.header.structure == sim::mpeg2::Structure::BottomField;
    }
};

struct Mpeg4 {
    using Clip = sim::Mpeg4Clip;
    using Decoder = sim::Mpeg4Picture;
    /// With quantiser matrices, the sum of coefficients must be odd, which the encoder's own decoder ignores
    /// in intra blocks.
    static int Tolerance(const Clip::Picture& picture) { return picture.layer.hasMatrices ? 2 : 0; }
    static std::vector<ByteView> Units(const Clip::Picture& picture) { return {picture.data}; }

    static MessageContent Describe(const Clip::Picture& picture) {
        const sim::mpeg4::Layer& layer = picture.layer;
        const sim::mpeg4::Picture& header = picture.header;
        ByteList record(216);
        PutU32(record, 0, picture.surface);
        PutU32(record, 4, picture.forward.value_or(kNone));
        PutU32(record, 8, picture.backward.value_or(kNone));
        PutU8(record, 17, layer.version);
        PutU16(record, 24, layer.timeResolution);
        PutU32(record, 28,
               layer.interlaced << 2 | layer.intra.has_value() << 3 | layer.inter.has_value() << 4 |
                   layer.quarterSample << 5 | layer.withoutResyncMarkers << 7);
        PutU8(record, 32, layer.hasMatrices);
        PutMatrix(record, 36, layer.intra);
        PutMatrix(record, 100, layer.inter);
        const uint32_t fields[] = {static_cast<uint32_t>(header.type),
                                   header.quantizer,
                                   header.coded,
                                   header.roundingType,
                                   header.intraDcVlcThreshold,
                                   header.topFieldFirst,
                                   header.alternateScan,
                                   header.forwardFCode,
                                   header.backwardFCode};
        for (size_t i = 0; i < std::size(fields); ++i) PutU8(record, 189 + i, fields[i]);
        MessageContent content;
        content.codec = sim::Codec::Mpeg4;
        content.width = layer.width;
        content.height = layer.height;
        content.record = record;
        return content;
    }
    static bool IsField(const Clip::Picture&) { return false; }
    static bool IsBottom(const Clip::Picture&) { return false; }
};

/// Sends the pictures of a clip to a decoder of the simulated engine. Each picture has its own surface.
template <class Codec>
class Playback {
public:
    explicit Playback(const std::string& name)
        : stream_(sim::LoadClip(name)), clip_(stream_), frames_(sim::LoadPictures(name)) {
        for (const Frame& frame : frames_) memory_.emplace_back(Surface(frame.width, frame.height).Size());
    }

    /// Decodes a picture, and returns whether that succeeded. `change` may modify the message.
    bool Send(size_t index, const std::function<void(MessageContent&)>& change = {}) {
        const auto& picture = clip_.Pictures()[index];
        const Frame& frame = frames_.at(picture.shown);
        const Surface surface(frame.width, frame.height);
        MessageContent content = Codec::Describe(picture);
        content.target = surface.Fields();
        if (change) change(content);
        const ByteList message = WriteMessage(Form::Fixed, content);
        const auto view = sim::MessageView::Open(message);
        const auto decoded = decoder_.Decode(view.value(), WriteBitstream(Codec::Units(picture)), complaints);
        if (!decoded) return false;
        // Write the picture to its surface: a field only to its own lines.
        const sim::DecodeTarget target(memory_[picture.shown], view->Target(), frame.width, frame.height);
        (Codec::IsField(picture) ? target.Field(Codec::IsBottom(picture)) : target).Store(*decoded);
        return true;
    }

    /// The number of frames that differ from those of the encoder.
    size_t CountWrongFrames() const {
        const int tolerance = Codec::Tolerance(clip_.Pictures().front());
        size_t count = 0;
        for (size_t i = 0; i < frames_.size(); ++i) {
            const Surface surface(frames_[i].width, frames_[i].height);
            count += surface.Differences(memory_[i], frames_[i], tolerance) != 0;
        }
        return count;
    }

    size_t Pictures() const { return clip_.Pictures().size(); }
    Complaints complaints;  ///< what the engine has found wrong in the messages and bitstreams

private:
    ByteList stream_;
    typename Codec::Clip clip_;
    std::vector<Frame> frames_;
    std::vector<ByteList> memory_;
    typename Codec::Decoder decoder_;
};

/// Decodes clips. Fails if a frame differs from the encoder's, or if the engine complains.
template <class Codec>
void ExpectSameFrames(std::initializer_list<const char*> names) {
    for (const char* name : names) {
        SCOPED_TRACE(name);
        Playback<Codec> playback(name);
        for (size_t i = 0; i < playback.Pictures(); ++i) EXPECT_TRUE(playback.Send(i)) << "picture " << i;
        EXPECT_EQ(playback.CountWrongFrames(), 0u);
        EXPECT_THAT(playback.complaints, testing::IsEmpty());
    }
}

TEST(SimulatedMpegDecoder, DecodesTheSameFramesAsTheEncoder) {
    ExpectSameFrames<Mpeg2>({"mpeg2_main.m2v", "mpeg2_interlaced.m2v", "mpeg2_mixture.m2v"});
    ExpectSameFrames<Mpeg4>({"mpeg4_main.m4v", "mpeg4_quarter.m4v", "mpeg4_interlaced.m4v"});
}

/// The message has a column and a row less than the picture, so that the last macroblocks are cut off.
TEST(SimulatedMpegDecoder, DecodesPicturesOfOddSize) {
    Playback<Mpeg4> playback("mpeg4_main.m4v");
    EXPECT_TRUE(playback.Send(0, [](MessageContent& content) {
        --content.width;
        --content.height;
    }));
}

/// A byte of the picture record, and the bits to flip in it.
struct Flip {
    const char* field;
    size_t offset;
    uint8_t bits;
};

/// Plays a clip once for each flip, with these bits flipped in all messages. Fails if all pictures are still
/// correct and the engine doesn't complain.
template <class Codec>
void ExpectDamageFromEach(const char* name, std::initializer_list<Flip> flips) {
    for (const Flip& flip : flips) {
        Playback<Codec> playback(name);
        for (size_t i = 0; i < playback.Pictures(); ++i) {
            playback.Send(
                i, [&](auto& content) { content.record[flip.offset] ^= static_cast<std::byte>(flip.bits); });
        }
        EXPECT_GT(playback.CountWrongFrames() + playback.complaints.size(), 0u)
            << flip.field << " of " << name;
    }
}

/// If the engine ignored a field, tests of the driver couldn't find errors in it. Most lines flip a field's
/// lowest bit.
TEST(SimulatedMpegDecoder, UsesEachPictureParameterFromTheDriver) {
    ExpectDamageFromEach<Mpeg2>("mpeg2_interlaced.m2v", {{"forward reference", 4, 1},
                                                         {"backward reference", 8, 1},
                                                         {"intra matrix", 12, 1},
                                                         {"inter matrix", 13, 1},
                                                         {"picture type", 146, 1},
                                                         {"forward horizontal code", 148, 1},
                                                         {"forward vertical code", 149, 1},
                                                         {"backward horizontal code", 150, 1},
                                                         {"backward vertical code", 151, 1},
                                                         {"precision", 152, 1},
                                                         {"structure", 153, 1},
                                                         {"prediction and transform of frames", 155, 1},
                                                         {"concealment vectors", 156, 1},
                                                         {"quantizer", 157, 1},
                                                         {"intra codes", 158, 1},
                                                         {"scan", 159, 1}});
    // With 64 more than 25 units in a second, times have seven bits in place of five. Of each matrix, change
    // the second factor: the first one is for DC, which intra blocks don't scale by it.
    ExpectDamageFromEach<Mpeg4>("mpeg4_quarter.m4v", {{"forward reference", 4, 1},
                                                      {"backward reference", 8, 1},
                                                      {"time resolution", 24, 64},
                                                      {"intra matrix is there", 28, 8},
                                                      {"inter matrix is there", 28, 16},
                                                      {"quarter samples", 28, 32},
                                                      {"matrices", 32, 1},
                                                      {"intra matrix", 37, 4},
                                                      {"inter matrix", 101, 4},
                                                      {"picture type", 189, 1},
                                                      {"quantizer", 190, 1},
                                                      {"forward code", 196, 1}});
}

/// The simulated engine decodes both fields of a frame together.
TEST(SimulatedMpegDecoder, DecodesTheNextFrameAfterAMissingField) {
    Playback<Mpeg2> playback("mpeg2_mixture.m2v");
    constexpr size_t kFirstField = 6, kFields = 8;  // the clip has six frames, then eight fields, then frames
    // Begin with the fields, as they don't refer to the frames before.
    for (size_t i = kFirstField; i < playback.Pictures(); ++i) {
        if (i == kFirstField + 3) continue;  // the second field of the second frame is missing
        EXPECT_TRUE(playback.Send(i)) << "picture " << i;
    }
    constexpr size_t kFramesBefore = 6;
    EXPECT_EQ(playback.CountWrongFrames(), kFramesBefore + 1)
        << "those that weren't sent, and the damaged one";
    // A picture without its reference isn't decoded, but the next intra frame is.
    Playback<Mpeg2> late("mpeg2_mixture.m2v");
    EXPECT_FALSE(late.Send(1));
    EXPECT_TRUE(late.Send(kFirstField + kFields));
    EXPECT_THAT(late.complaints, testing::IsEmpty());
}

}  // namespace
}  // namespace mmd::mpeg_test
