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

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for.

namespace mmd::ended_surfaces_test {
namespace {

constexpr uint32_t kWidth = 192, kHeight = 128;

/// Called whenever the library locks a surface's memory through the host.
std::function<void()> onLock;
decltype(DxxRuntimeCallbacks::LockAllocation) lockAllocation;  // the host's own function

/// An encoder that writes each reconstructed picture to a surface of the application.
class FirstEncoder {
public:
    explicit FirstEncoder(sim::Dx11Device& device) : encoder_(device, {.width = kWidth, .height = kHeight}) {}
    uint32_t Encode(sim::SurfaceHandle picture, sim::SurfaceHandle reconstructed) {
        return encoder_.Encode(picture, {.reconstructed = reconstructed});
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
    uint32_t Encode(sim::SurfaceHandle picture, sim::SurfaceHandle reconstructed) {
        encoder_.SetSurface(H264Property::kInputPicture, picture);
        encoder_.SetSurface(H264Property::kReconstructed, reconstructed);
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

/// Pictures wait for an engine that is late. While the library submits them, another thread destroys the
/// surfaces to which the reconstructed pictures would be written: at the `nth` lock. The simulated host
/// reports any misuse of a destroyed surface. Returns false if there are fewer locks.
template <typename Encoder>
bool DestroySurfacesAtLock(const sim::Chip& chip, int nth) {
    constexpr size_t kPictures = 8;
    // The newer engine's output buffer has space for two pictures, so others have to wait. Each lock calls
    // `onLock`.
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
    // All pictures are accepted while the GPU is busy.
    bed.gpu.Hold();
    for (size_t i = 0; i < kPictures; ++i) {
        written.push_back(device.CreateSurface({.width = kWidth, .height = kHeight}));
        EXPECT_EQ(encoder.Encode(picture, written.back()), 0u);
    }
    bed.gpu.Release();
    // The library submits waiting pictures while the application fetches outputs. At the chosen lock of this
    // thread, another one destroys the surfaces.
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

decltype(MmdllHostRecord::HostQueryAllocationInfo) hostQuery = nullptr;  // the host's own function
std::function<void()> onQuery;                                           // called before it, once

/// The call that encodes a picture doesn't name its surface, so the host can't know that it has to keep it.
/// If another thread destroys it meanwhile, that must wait until the picture was read.
TEST(DestroyedSurfaces, StayValidUntilTheEncoderHasReadThem) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    sim::PropertyEncoder encoder(device, sim::PropertyEncoder::Interface::H264);
    encoder.Set(H264Property::kWidth, kWidth);
    encoder.Set(H264Property::kHeight, kHeight);
    encoder.SetState(sim::PropertyEncoder::kRunning);
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    encoder.SetSurface(H264Property::kInputPicture, picture);
    // The library asks the host about the surface while it encodes. At that moment, another thread destroys
    // it.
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
        std::this_thread::sleep_for(std::chrono::milliseconds(50));  // time enough, if nothing made it wait
        EXPECT_FALSE(isGone) << "the surface is destroyed while the encoder uses it";
    };
    EXPECT_EQ(encoder.Encode(), 0u);
    EXPECT_TRUE(releasing.joinable()) << "the library hasn't asked the host about the surface";
}

/// In each new session, another thread destroys the surfaces one lock later, until there are no more locks.
TEST(DestroyedSurfaces, AreNotReferencedByLaterSubmissionsOfTheEncoder) {
    for (int nth = 0; DestroySurfacesAtLock<FirstEncoder>(sim::kChip130, nth); ++nth)
        SCOPED_TRACE(testing::Message() << "lock " << nth);
    for (int nth = 0; DestroySurfacesAtLock<NewerEncoder>(sim::kChip146, nth); ++nth)
        SCOPED_TRACE(testing::Message() << "lock " << nth);
}

}  // namespace
}  // namespace mmd::ended_surfaces_test
