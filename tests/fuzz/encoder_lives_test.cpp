#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <memory>
#include <optional>
#include <random>
#include <thread>
#include <vector>

#include "encode/newer/settings/h264_properties.h"
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace mmd::encoder_lives_test {
namespace {

using sim::PropertyEncoder;
using Interface = PropertyEncoder::Interface;

struct Kind {
    Interface interface;
    uint32_t width, height, input;  // ids of the encoder's properties
};
constexpr Kind kKinds[] = {
    {Interface::H264, H264Property::kWidth, H264Property::kHeight, H264Property::kInputPicture},
    {Interface::Hevc, Hevc102Property::kWidth, Hevc102Property::kHeight, Hevc102Property::kInputPicture},
    {Interface::DecodeEngineHevc, Hevc106Property::kWidth, Hevc106Property::kHeight,
     Hevc106Property::kInputPicture}};

/// An application that runs in random steps.
struct Application {
    virtual ~Application() = default;
    virtual void Step() = 0;
    /// Expects that each encoder kind of this GPU still encodes a picture.
    virtual void ExpectPictures() = 0;
};

/// Opens, uses and closes encoders of all kinds in random order.
template <typename Device>
class RandomApplication final : public Application {
public:
    RandomApplication(Device& device, uint32_t seed) : random_(seed), device_(device) {}
    ~RandomApplication() override {
        first_.reset();
        newer_.clear();
        for (const sim::SurfaceHandle surface : surfaces_) device_.DestroySurface(surface);
    }

    /// Creates missing surfaces first. Then most steps encode a picture, and some open or close something.
    /// The "oldest kind" is the only one that isn't configured by properties.
    void Step() override {
        if (surfaces_.size() < 3) {
            const sim::SurfaceHandle surface = device_.CreateSurface({.width = 320, .height = 240});
            if (surface) surfaces_.push_back(surface);
            return;
        }
        switch (Below(16)) {
            case 0:  // restarts the oldest kind of encoder
                first_.reset();
                first_.emplace(device_, sim::VideoEncoder::Properties{.width = 320, .height = 240});
                break;
            case 1:  // opens another encoder, and closes one if there are three
                if (newer_.size() > 2) newer_.erase(newer_.begin() + Below(3));
                Open(kKinds[Below(std::size(kKinds))]);
                break;
            case 2:
                device_.DestroySurface(surfaces_.back());  // which may still wait to be encoded
                surfaces_.pop_back();
                break;
            case 3:  // to 8: the oldest kind encodes a picture
            case 4:
            case 5:
            case 6:
            case 7:
            case 8:
                if (first_) first_->Encode(surfaces_[Below(surfaces_.size())]);
                break;
            case 9:  // its finished pictures are taken
                if (first_) first_->Take();
                break;
            default:  // all others encode a picture
                for (const auto& [kind, encoder] : newer_) {
                    encoder->SetSurface(kind->input, surfaces_[Below(surfaces_.size())]);
                    encoder->Encode();
                    if (Below(3) > 0) encoder->Poll();
                }
        }
    }

    void ExpectPictures() override {
        // Close all encoders, and then open one of each kind.
        first_.reset();
        newer_.clear();
        const sim::SurfaceHandle surface = device_.CreateSurface({.width = 320, .height = 240});
        first_.emplace(device_, sim::VideoEncoder::Properties{.width = 320, .height = 240});
        if (first_->Result() == 0) {
            EXPECT_EQ(first_->Encode(surface), 0u);
            EXPECT_EQ(first_->Take().size(), 1u);
        }
        for (const Kind& kind : kKinds) {
            if (!Open(kind)) continue;
            PropertyEncoder& encoder = *newer_.back().encoder;
            EXPECT_EQ(encoder.SetSurface(kind.input, surface), 0u);
            EXPECT_EQ(encoder.Encode(), 0u);
            EXPECT_TRUE(encoder.Poll());
        }
        surfaces_.push_back(surface);
    }

private:
    struct Newer {
        const Kind* kind;
        std::unique_ptr<PropertyEncoder> encoder;
    };

    uint32_t Below(size_t count) { return static_cast<uint32_t>(random_() % count); }
    bool Open(const Kind& kind) {
        auto encoder = std::make_unique<PropertyEncoder>(device_, kind.interface);
        if (!*encoder) return false;
        encoder->Set(kind.width, 320);
        encoder->Set(kind.height, 240);
        encoder->SetState(PropertyEncoder::kRunning);
        newer_.push_back({&kind, std::move(encoder)});
        return true;
    }

    std::minstd_rand random_;
    Device& device_;
    std::vector<sim::SurfaceHandle> surfaces_;
    std::optional<sim::VideoEncoder> first_;
    std::vector<Newer> newer_;
};

/// Runs on several devices of both hosts at once, on a GPU that is late, and then also while the host refuses
/// callbacks. Sessions may lose pictures by that; they wait for them until a timeout.
TEST(Encoders, MayBeOpenedAndClosedAtAnyTimeOnSeveralDevices) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        std::vector<std::unique_ptr<Application>> applications;
        for (uint32_t seed = 1; seed < 3; ++seed) {
            applications.push_back(std::make_unique<RandomApplication<sim::Dx9Device>>(bed.OpenDx9(), seed));
        }
        applications.push_back(std::make_unique<RandomApplication<sim::Dx11Device>>(bed.OpenDx11(), 3u));
        for (const bool isRefused : {false, true}) {
            if (isRefused && chip.family != 130 && chip.family != 146) continue;  // takes long
            if (isRefused) bed.faults.RefuseEverywhere();
            std::atomic<bool> isOver = false;
            // The GPU runs its work only every few milliseconds.
            std::thread lag([&] {
                for (; !isOver; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
                    bed.gpu.Hold();
                    std::this_thread::sleep_for(std::chrono::milliseconds(3));
                    bed.gpu.Release();
                }
            });
            std::vector<std::thread> threads;
            for (const auto& application : applications)
                threads.emplace_back([&] {
                    for (int step = 0; step < (isRefused ? 30 : 150); ++step) application->Step();
                });
            for (std::thread& thread : threads) thread.join();
            isOver = true;
            lag.join();
            bed.faults = {};
            bed.gpu.TakeFaults();  // commands may refer to objects that the host refused to create
            for (const auto& application : applications) application->ExpectPictures();
        }
    }
}

}  // namespace
}  // namespace mmd::encoder_lives_test
