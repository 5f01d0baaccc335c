#include <gmock/gmock.h>

#include "codecs/messages.h"
#include "codecs/surface.h"
#include "simulator/gpu/engines/h264_picture.h"
#include "simulator/gpu/engines/hevc_picture.h"
#include "simulator/player/clip_file.h"

namespace mmd::pictures_test {
namespace {

using sim::ByteList;
using sim::ByteView;
using sim::Complaints;
using sim::DecodeTarget;
using sim::Frame;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct H264 {
    using Clip = sim::H264Clip;
    using Decoder = sim::H264Picture;
};

struct Hevc {
    using Clip = sim::HevcClip;
    using Decoder = sim::HevcPicture;
};

/// Sends the pictures of a clip to a decoder of the simulated engine, and compares the result with the
/// encoder's reconstruction.
template <class Codec>
class Playback {
public:
    explicit Playback(const std::string& name)
        : stream_(sim::LoadClip(name)), clip_(stream_), frames_(sim::LoadPictures(name)) {}

    enum class Outcome { Same, Different, None };  ///< `None`: there is no picture

    /// Decodes a picture. `form` is the layout of the message, which depends on the GPU: `Fixed`, or a list
    /// of `Items`. `change` may modify the message.
    Outcome Send(size_t index, Form form = Form::Fixed,
                 const std::function<void(MessageContent&)>& change = {}) {
        const auto& picture = clip_.Pictures()[index];
        const Frame& frame = frames_.at(picture.shown);
        const uint32_t bitDepth = 8 + picture.sequence.bitDepthLumaMinus8;
        const Surface surface(frame.width, frame.height, bitDepth > 8 ? 2 : 1);
        MessageContent content = Describe(clip_, index);
        content.target = surface.Fields();
        if (change) change(content);
        const ByteList message = WriteMessage(form, content);
        const auto view = sim::MessageView::Open(message);
        const auto decoded =
            decoder_.Decode(view.value(), WriteBitstream(picture.slices), Matrices(picture), complaints);
        if (!decoded) return Outcome::None;
        ByteList memory(surface.Size());
        DecodeTarget(memory, view->Target(), view->Width(), view->Height(), bitDepth).Store(*decoded);
        return surface.Differences(memory, frame) == 0 ? Outcome::Same : Outcome::Different;
    }

    size_t Pictures() const { return clip_.Pictures().size(); }
    const typename Codec::Clip& Clip() const { return clip_; }
    Complaints complaints;  ///< what the engine has found wrong in the messages and bitstreams

private:
    ByteList stream_;
    typename Codec::Clip clip_;
    std::vector<Frame> frames_;
    typename Codec::Decoder decoder_;
};

/// Decodes a clip. Fails if a picture isn't the encoder's, or if the engine complains.
template <class Codec>
void ExpectSamePictures(const std::string& name, Form form) {
    SCOPED_TRACE(name);
    Playback<Codec> playback(name);
    for (size_t i = 0; i < playback.Pictures(); ++i) {
        ASSERT_EQ(playback.Send(i, form), Playback<Codec>::Outcome::Same) << "picture " << i;
    }
    EXPECT_THAT(playback.complaints, IsEmpty());
}

// In the next two tests, both layouts of messages take turns, as a clip needn't be tested with each.

TEST(SimulatedDecoder, DecodesTheSameH264PicturesAsTheEncoder) {
    ExpectSamePictures<H264>("h264_baseline.h264", Form::Fixed);
    ExpectSamePictures<H264>("h264_main.h264", Form::Items);
    ExpectSamePictures<H264>("h264_high.h264", Form::Fixed);
    ExpectSamePictures<H264>("h264_cavlc.h264", Form::Items);
    ExpectSamePictures<H264>("h264_sizes.h264", Form::Fixed);
    ExpectSamePictures<H264>("h264_interlaced.h264", Form::Items);
}

TEST(SimulatedDecoder, DecodesTheSameHevcPicturesAsTheEncoder) {
    ExpectSamePictures<Hevc>("hevc_main.hevc", Form::Fixed);
    ExpectSamePictures<Hevc>("hevc_lists.hevc", Form::Items);
    ExpectSamePictures<Hevc>("hevc_default_lists.hevc", Form::Fixed);
    ExpectSamePictures<Hevc>("hevc_main10.hevc", Form::Items);
}

/// A byte of the picture record, and the bits to flip in it.
struct Flip {
    const char* field;
    size_t offset;
    uint8_t bits;
};

void Apply(const Flip& flip, MessageContent& content) {
    content.record[flip.offset] ^= static_cast<std::byte>(flip.bits);
}

/// Plays a clip once for each flip, with these bits flipped in all messages. Fails if all pictures are still
/// correct.
template <class Codec>
void ExpectDamageFromEach(const std::string& name, std::initializer_list<Flip> flips) {
    for (const Flip& flip : flips) {
        Playback<Codec> playback(name);
        bool same = true;
        for (size_t i = 0; same && i < playback.Pictures(); ++i) {
            // One wrong picture is enough: the engine has read the field.
            const auto outcome = playback.Send(i, Form::Fixed, [&](auto& content) { Apply(flip, content); });
            same = outcome == Playback<Codec>::Outcome::Same;
        }
        EXPECT_FALSE(same) << flip.field;
    }
}

/// If the engine ignored a field, tests of the driver couldn't find errors in it. Each line has the field's
/// offset in the engine's record, and bits whose change damages this clip.
TEST(SimulatedDecoder, UsesEachH264PictureParameterFromTheDriver) {
    ExpectDamageFromEach<H264>("h264_high.h264", {{"entropy coding", 13, 1},
                                                  {"weighted prediction", 12, 64},
                                                  {"weighted biprediction", 12, 32},
                                                  {"deblocking control", 12, 8},
                                                  {"8 x 8 transform", 12, 1},
                                                  {"frame_num width", 19, 1},
                                                  {"order count width", 21, 1},
                                                  {"initial quantiser", 24, 2},
                                                  {"first chroma quantiser", 26, 4},
                                                  {"second chroma quantiser", 27, 4},
                                                  {"active references", 30, 1},
                                                  {"4 x 4 scaling", 36, 8},
                                                  {"8 x 8 scaling", 132, 8}});
}

TEST(SimulatedDecoder, UsesEachHevcPictureParameterFromTheDriver) {
    ExpectDamageFromEach<Hevc>("hevc_lists.hevc", {{"scaling", 0, 1},
                                                   {"asymmetric partitions", 0, 2},
                                                   {"sample adaptive offset", 0, 4},
                                                   {"temporal vectors", 0, 64},
                                                   {"sign hiding", 4, 4},
                                                   {"transform skip", 4, 32},
                                                   {"order count width", 11, 1},
                                                   {"coding block size", 14, 1},
                                                   {"transform size", 16, 1},
                                                   {"reference sets", 24, 7},
                                                   {"chroma quantiser", 28, 3},
                                                   {"initial quantiser", 116, 2},
                                                   {"16 x 16 scaling", 228, 8}});
}

/// A picture of the clips below that refers to earlier ones.
constexpr size_t kWithReferences = 3;

/// Sends the pictures 0 to `index`, the last one with a fault.
template <class Codec>
void SendWithFault(Playback<Codec>& playback, size_t index, const Flip& flip) {
    for (size_t i = 0; i < index; ++i) playback.Send(i);
    playback.Send(index, Form::Fixed, [&](MessageContent& content) { Apply(flip, content); });
}

TEST(SimulatedDecoder, ReportsWrongH264ReferencesFromTheDriver) {
    // An offset in the engine's record and the bits to flip there, and a part of the expected complaint.
    const std::pair<Flip, const char*> cases[] = {
        {{"", 260, 1}, "frame_num is not that of the slice"},
        {{"", 328, 2}, "order count is not that of the slice"},
        {{"", 264, 1}, "reference 0 has another frame_num"},
        {{"", 344, 4}, "reference 1 has other order counts"},
        {{"", 468, 1}, "number of references"},
        {{"", 1120, 3}, "reference 0 is not marked as used"},
        {{"", 1123, 0x80}, "reference 15 is marked as used"},
    };
    for (const auto& [flip, complaint] : cases) {
        Playback<H264> playback("h264_main.h264");
        SendWithFault(playback, kWithReferences, flip);
        EXPECT_THAT(playback.complaints, ElementsAre(HasSubstr(complaint)));
    }
}

TEST(SimulatedDecoder, ReportsWrongHevcReferencesFromTheDriver) {
    // An offset in the engine's record and the bits to flip there, and a part of the expected complaint.
    const std::pair<Flip, const char*> cases[] = {
        {{"", 140, 1}, "reference 0 has another order count"},
        {{"", 204, 1}, "not ordered by distance"},
        {{"", 212, 8}, "not in the list"},
    };
    for (const auto& [flip, complaint] : cases) {
        Playback<Hevc> playback("hevc_main.hevc");
        SendWithFault(playback, kWithReferences, flip);
        EXPECT_THAT(playback.complaints, testing::Contains(HasSubstr(complaint)));
    }
}

/// Decodes a picture without its last slice. Fails if the engine doesn't report the damage.
template <class Codec>
void ExpectReportOfMissingSlice(const std::string& name) {
    const ByteList stream = sim::LoadClip(name);
    const typename Codec::Clip clip(stream);
    const auto& picture = clip.Pictures()[0];
    std::vector<ByteView> slices = picture.slices;
    ASSERT_GT(slices.size(), 1u);
    slices.pop_back();
    const ByteList message = WriteMessage(Form::Fixed, Describe(clip, 0));
    typename Codec::Decoder decoder;
    Complaints complaints;
    decoder.Decode(sim::MessageView::Open(message).value(), WriteBitstream(slices), Matrices(picture),
                   complaints);
    EXPECT_THAT(complaints.damage, HasSubstr("missing")) << name;
}

TEST(SimulatedDecoder, ReportsMissingSlices) {
    ExpectReportOfMissingSlice<H264>("h264_main.h264");
    ExpectReportOfMissingSlice<Hevc>("hevc_main.hevc");
}

/// The stream's first picture is missing.
TEST(SimulatedDecoder, DecodesH264CorrectlyFromTheNextKeyFrame) {
    Playback<H264> playback("h264_main.h264");
    using Outcome = Playback<H264>::Outcome;
    for (size_t i = 1; i < playback.Pictures(); ++i) {
        constexpr size_t kNextKeyFrame = 14;
        const bool afterKey = i >= kNextKeyFrame;
        playback.complaints.damage.clear();
        EXPECT_EQ(playback.Send(i) == Outcome::Same, afterKey) << "picture " << i;
        EXPECT_EQ(playback.complaints.damage.empty(), afterKey) << "picture " << i;
    }
    EXPECT_THAT(playback.complaints, IsEmpty());
}

/// Leading pictures follow a random access point in the stream, but are shown before it. They may refer to
/// pictures before it, which are missing after a seek.
TEST(SimulatedDecoder, ReportsOnlyLeadingHevcPicturesAsDamagedAfterASeek) {
    Playback<Hevc> playback("hevc_main.hevc");
    using Outcome = Playback<Hevc>::Outcome;
    const auto& pictures = playback.Clip().Pictures();
    // Start at the next random access point after the beginning.
    size_t start = 1;
    while (!pictures[start].randomAccess) ++start;
    for (size_t i = start; i < pictures.size(); ++i) {
        const bool leading = pictures[i].shown < pictures[start].shown;
        playback.complaints.damage.clear();
        EXPECT_EQ(playback.Send(i) == Outcome::Same, !leading) << "picture " << i;
        EXPECT_EQ(playback.complaints.damage.empty(), !leading) << "picture " << i;
    }
    EXPECT_THAT(playback.complaints, IsEmpty());
}

}  // namespace
}  // namespace mmd::pictures_test
