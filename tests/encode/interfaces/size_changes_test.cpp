#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "mmd/h264_encoder_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

// The recorded window changes its size while finished outputs wait to be fetched.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

namespace mmd::size_changes_test {
namespace {

using sim::PropertyEncoder;
using sim::VideoEncoder;

struct Size {
    uint32_t width, height;
};
constexpr std::array<Size, 2> kSizes{{{256, 144}, {336, 208}}};

/// An encoder of either generation. Operations return 0 on success.
class Recorder {
public:
    virtual ~Recorder() = default;
    virtual uint32_t Resize(const Size& size) = 0;
    virtual uint32_t Encode(sim::SurfaceHandle picture) = 0;
    virtual void Collect(sim::ByteList& stream) = 0;
};

class FirstRecorder final : public Recorder {
public:
    explicit FirstRecorder(sim::Dx9Device& device)
        : encoder_(device, {.width = kSizes[0].width, .height = kSizes[0].height}) {}

    uint32_t Resize(const Size& size) override {
        EncodeH264StreamChange stream{.width = size.width, .height = size.height};
        sim::ApplicationRecord in(sizeof(EncodeH264Change)), out(24);
        in.Put(0, EncodeH264Change{.stream = &stream});
        return encoder_.Command(uint32_t(EncodeH264Command::ChangeSession), &in, &out);
    }
    uint32_t Encode(sim::SurfaceHandle picture) override { return encoder_.Encode(picture); }
    void Collect(sim::ByteList& stream) override {
        // Each call may free space for waiting pictures.
        for (int i = 0; i < 4; ++i) encoder_.Collect(stream);
    }

private:
    VideoEncoder encoder_;
};

class NewerRecorder final : public Recorder {
public:
    NewerRecorder(sim::Dx9Device& device, const encode_test::PropertyFilm::Codec& codec)
        : codec_(codec), encoder_(device, codec.interface) {}

    /// The size can change only while the session is stopped.
    uint32_t Resize(const Size& size) override {
        uint32_t status = encoder_.SetState(PropertyEncoder::kIdle);
        if (status == 0) status = encoder_.Set(codec_.width, size.width);
        if (status == 0) status = encoder_.Set(codec_.height, size.height);
        return status == 0 ? encoder_.SetState(PropertyEncoder::kRunning) : status;
    }
    uint32_t Encode(sim::SurfaceHandle picture) override {
        const uint32_t status = encoder_.SetSurface(codec_.input, picture);
        return status == 0 ? encoder_.Encode() : status;
    }
    void Collect(sim::ByteList& stream) override { encoder_.Collect(stream); }

private:
    const encode_test::PropertyFilm::Codec& codec_;
    PropertyEncoder encoder_;
};

struct Kind {
    const char* name;
    sim::Chip chip;
    /// null: the first encode engine's own interface
    const encode_test::PropertyFilm::Codec* codec = nullptr;

    std::unique_ptr<Recorder> Open(sim::Dx9Device& device) const {
        if (!codec) return std::make_unique<FirstRecorder>(device);
        return std::make_unique<NewerRecorder>(device, *codec);
    }
    std::vector<sim::Frame> Decode(sim::ByteView stream) const {
        return codec ? codec->decode(stream) : sim::DecodeH264(stream);
    }
};
const Kind kKinds[] = {{"H.264, first engine", sim::kChip130},
                       {"HEVC", sim::kChip146, &encode_test::kHevcCodec},
                       {"H.264", sim::kChip146, &encode_test::kH264Codec},
                       {"HEVC, decode engine", sim::kChip141, &encode_test::kDecodeEngineCodec}};

/// A step of a size change: a callback, and the number of its calls before this one.
using Step = std::pair<sim::Callback, int>;

/// Changes the size after three pictures, while the host refuses the step `refused`, and the application
/// tries again. Expects all pictures in the stream. Returns the host's steps if nothing is refused.
std::vector<Step> RecordWithSizeChange(const Kind& kind, const Step* refused) {
    sim::Testbed bed({.chip = kind.chip, .settings = {{"HevcEncEnable", "1"}}});
    sim::Dx9Device& device = bed.OpenDx9();
    const std::unique_ptr<Recorder> recorder = kind.Open(device);
    std::vector<sim::Frame> given;
    sim::ByteList stream;
    // After a refusal, the application tries again. Whether that succeeds within three calls.
    const auto tryThrice = [](const std::function<uint32_t()>& work) {
        for (int i = 0; i < 3; ++i)
            if (work() == 0) return true;
        return false;
    };
    const auto encodeThree = [&](const Size& size) {
        const sim::SurfaceHandle picture = device.CreateSurface({.width = size.width, .height = size.height});
        for (int i = 0; i < 3; ++i) {
            given.push_back(encode_test::DrawPicture(uint32_t(given.size()), size.width, size.height));
            sim::DrawFrame(device.View(picture), given.back());
            EXPECT_TRUE(tryThrice([&] { return recorder->Encode(picture); }));
        }
    };
    if (kind.codec) {  // sets the first size and starts the session
        EXPECT_EQ(recorder->Resize(kSizes[0]), 0u);
    }
    encodeThree(kSizes[0]);
    bed.journal.calls.clear();
    if (refused) bed.faults.Fail(refused->first, /*times=*/1, refused->second);
    EXPECT_TRUE(tryThrice([&] { return recorder->Resize(kSizes[1]); }));
    encodeThree(kSizes[1]);
    // List the host's calls since the change, with the number of earlier ones of the same callback.
    std::vector<Step> steps;
    std::map<sim::Callback, int> counts;
    for (const sim::HostCall& call : bed.journal.calls)
        if (sim::MayRefuse(call.callback)) steps.emplace_back(call.callback, counts[call.callback]++);
    bed.faults = {};
    recorder->Collect(stream);
    const std::vector<sim::Frame> shown = kind.Decode(stream);
    EXPECT_EQ(shown.size(), given.size());
    for (size_t i = 0; i < std::min(shown.size(), given.size()); ++i)
        EXPECT_TRUE(shown[i] == given[i]) << "picture " << i;
    return steps;
}

/// The first recording lists the host's callbacks during a size change. The others repeat it, and the host
/// refuses one of them: every ninth, which saves time, or each one if MMD_SIZE_CHANGES is set.
TEST(EncoderSizeChanges, LoseNoPictureWhenTheHostRefusesACallback) {
    const size_t distance = std::getenv("MMD_SIZE_CHANGES") ? 1 : 9;
    for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        const std::vector<Step> steps = RecordWithSizeChange(kind, nullptr);
        EXPECT_FALSE(steps.empty());
        for (size_t i = 0; i < steps.size(); i += distance) {
            SCOPED_TRACE(testing::Message() << steps[i].first << " after " << steps[i].second);
            RecordWithSizeChange(kind, &steps[i]);
            if (HasFailure()) return;
        }
    }
}

}  // namespace
}  // namespace mmd::size_changes_test
