#include <gtest/gtest.h>

#include "frontend/host_result.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"
#include "simulator/player/video_decoder.h"
#include "support/lifetimes.h"

namespace mmd::dxx_lifetimes_test {
namespace {

using namespace host_result;
using Table = DxxFunctionTable;

const sim::Clip& Film() {
    static const sim::Clip film = sim::OpenClip("h264_main.h264");
    return film;
}
const sim::Clip::Picture& Picture() { return Film().pictures[0]; }

/// A Direct3D 11 application that decodes one picture over and over.
class DecodingScene : public Scene {
public:
    explicit DecodingScene(const char* multiThread) : bed_({.settings = {{"EnableMTDecoder", multiThread}}}) {
        const DxxOutputViewArguments arguments{.resource = dx11_.PlaceOf(target_.resource), .profile = {}};
        EXPECT_EQ(dx11_.Call(&Table::CreateOutputView, &arguments, &view_), kOk);
        Add("device", [this] { dx11_.CloseLibrary(); });
        Add("decoder", [this] { dx11_.Call(&Table::DestroyDecoder, &handle_); });
        Add("target", [this] { dx11_.DestroySurface(target_); });
        Add("view", [this] { dx11_.Call(&Table::DestroyOutputView, &view_); });
    }

    void Step() override {
        const bool isDead = IsGone("device") || IsGone("decoder");
        const bool hasTarget = !IsGone("target") && !IsGone("view");
        const DxxFrameArguments frame{&view_};
        const uint32_t begun = dx11_.Call(&Table::DecoderBeginFrame, &handle_, &frame);
        EXPECT_EQ(begun, isDead || !hasTarget ? kFailed : kOk);
        const uint32_t executed = decoder_.Execute(decoder_.Fill(Picture().buffers));
        EXPECT_TRUE(executed == (isDead ? kFailed : kOk) || !hasTarget);
        const uint32_t ended = dx11_.Call(&Table::DecoderEndFrame, &handle_);
        EXPECT_TRUE(ended == kFailed || !isDead);
        EXPECT_TRUE(ended == kOk || isDead || !hasTarget);
    }

private:
    sim::Testbed bed_;
    sim::Dx11Device& dx11_ = bed_.OpenDx11();
    sim::VideoDecoder decoder_{dx11_, Film().stream, Picture().width, Picture().height};
    const Ticket handle_{decoder_.Handle()};
    const sim::SurfaceHandle target_ = dx11_.CreateSurface(
        {.width = Picture().width, .height = Picture().height, .use = sim::Use::DecodeTarget});
    Ticket view_ = Ticket::None;
};

TEST(DxxLifetimes, DecodersEndInAnyOrder) {
    for (const char* multiThread : {"0", "1"}) {
        DestroyInEveryOrder([&] { return std::make_unique<DecodingScene>(multiThread); }, 1);
    }
}

}  // namespace
}  // namespace mmd::dxx_lifetimes_test
