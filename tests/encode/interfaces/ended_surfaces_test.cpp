#include <atomic>
#include <chrono>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "encode/newer/settings/h264_properties.h"
#include "module/process_state.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace mmd::ended_surfaces_test {
namespace {

constexpr uint32_t kWidth = 192, kHeight = 128;

/// Called whenever the library asks the host for a surface's memory.
std::function<void()> onLock;
decltype(DxxRuntimeCallbacks::LockAllocation) lockAllocation;

/// Encodes pictures, and has each one written back to a surface of its own.
class FirstEncoder {
public:
    explicit FirstEncoder(sim::Dx11Device& device) : encoder_(device, {.width = kWidth, .height = kHeight}) {}
    uint32_t Encode(sim::SurfaceHandle picture, sim::SurfaceHandle written) {
        return encoder_.Encode(picture, {.reconstructed = written});
    }
    size_t Take() { return encoder_.Take().size(); }

private:
    sim::VideoEncoder encoder_;
};
class NewerEncoder {
public:
    explicit NewerEncoder(sim::Dx11Device& device) : encoder_(device, sim::PropertyEncoder::Interface::H264) {
        encoder_.Set(H264Property::kWidth, kWidth);
        encoder_.Set(H264Property::kHeight, kHeight);
        encoder_.SetState(sim::PropertyEncoder::kRunning);
    }
    uint32_t Encode(sim::SurfaceHandle picture, sim::SurfaceHandle written) {
        encoder_.SetSurface(H264Property::kInputPicture, picture);
        encoder_.SetSurface(H264Property::kReconstructed, written);
        const uint32_t status = encoder_.Encode();
        encoder_.SetSurface(H264Property::kReconstructed, {});
        return status;
    }
    size_t Take() {
        size_t count = 0;
        while (const auto output = encoder_.Poll()) count += output->isLast;
        return count;
    }

private:
    sim::PropertyEncoder encoder_;
};

/// Pictures wait for an engine that is late. While the library submits them, another thread releases the
/// surfaces that they would be written to: at the `nth` lock. Returns false if there are fewer.
template <typename Encoder>
bool ReleaseAtLock(const sim::Chip& chip, int nth) {
    constexpr size_t kPictures = 8;
    sim::Testbed bed({.chip = chip, .settings = {{"KelHevcNumWorstCaseOutputs", "2"}}});
    sim::Dx11Device& device = bed.OpenDx11([](sim::Dx11Host::Records& records) {
        lockAllocation = records.args.callbacks.LockAllocation;
        records.args.callbacks.LockAllocation = [](auto... arguments) {
            if (onLock) onLock();
            return lockAllocation(arguments...);
        };
    });
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    std::vector<sim::SurfaceHandle> written;
    Encoder encoder(device);
    bed.gpu.Hold();
    for (size_t i = 0; i < kPictures; ++i) {
        written.push_back(device.CreateSurface({.width = kWidth, .height = kHeight}));
        EXPECT_EQ(encoder.Encode(picture, written.back()), 0u);
    }
    bed.gpu.Release();
    std::jthread releasing;
    std::atomic<bool> isOver = false;
    onLock = [&, encoding = std::this_thread::get_id()] {
        if (std::this_thread::get_id() != encoding || nth-- != 0) return;
        releasing = std::jthread([&] {
            for (const sim::SurfaceHandle surface : written) device.DestroySurface(surface);
            isOver = true;
        });
        // The surfaces may have to wait for the submission.
        for (int i = 0; i < 20 && !isOver; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    size_t taken = 0;
    for (size_t i = 0; i < kPictures; ++i) taken += encoder.Take();
    onLock = {};
    EXPECT_EQ(taken, kPictures);
    return nth < 0;
}

decltype(MmdllHostRecord::HostQueryAllocationInfo) hostQuery = nullptr;
std::function<void()> onQuery;

/// The call that encodes a picture doesn't name it, so the host can't know that it has to keep the surface.
TEST(EndedSurfaces, ExistAsLongAsAnEncoderReadsThem) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    sim::PropertyEncoder encoder(device, sim::PropertyEncoder::Interface::H264);
    encoder.Set(H264Property::kWidth, kWidth);
    encoder.Set(H264Property::kHeight, kHeight);
    encoder.SetState(sim::PropertyEncoder::kRunning);
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    encoder.SetSurface(H264Property::kInputPicture, picture);
    hostQuery = std::exchange(Host().HostQueryAllocationInfo, [](auto... arguments) {
        if (const auto call = std::exchange(onQuery, {})) call();
        return hostQuery(arguments...);
    });
    std::atomic<bool> isGone = false;
    std::jthread releasing;
    onQuery = [&] {
        releasing = std::jthread([&] {
            device.DestroySurface(picture);
            isGone = true;
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_FALSE(isGone);
    };
    EXPECT_EQ(encoder.Encode(), 0u);
    EXPECT_TRUE(releasing.joinable());
}

TEST(EndedSurfaces, AreNotSubmittedByEncodersOfOtherThreads) {
    for (int nth = 0; ReleaseAtLock<FirstEncoder>(sim::kChip130, nth); ++nth) SCOPED_TRACE(nth);
    for (int nth = 0; ReleaseAtLock<NewerEncoder>(sim::kChip146, nth); ++nth) SCOPED_TRACE(nth);
}

}  // namespace
}  // namespace mmd::ended_surfaces_test
