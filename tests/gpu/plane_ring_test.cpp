#include "gpu/plane_ring.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>

#include "frontend/d3d9/dx9_blit_module.h"
#include "frontend/d3d9/dx9_gpu_context.h"
#include "frontend/d3d9/dx9_resource_module.h"
#include "gpu/packet_writer.h"
#include "gpu/plane_registers.h"
#include "gpu/surface_bed.h"

namespace mmd::plane_ring_test {
namespace {

/// A device that may write the display's registers. Its surfaces belong to another device.
class RegisterDevice : public GpuDevice {
public:
    explicit RegisterDevice(const SurfaceBed& host)
        : GpuDevice(host.device.Adapter(), host.dx9.Handle(),
                    {std::make_unique<Dx9ResourceModule>(host.device),
                     std::make_unique<Dx9BlitModule>(host.device)}) {
        EXPECT_EQ(Initialize(), Status::Ok);
    }
    ~RegisterDevice() override { Teardown(); }

    uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
        return 1;  // an error
    }
    std::unique_ptr<GpuJobContext> CreateJobContext(EngineKind kind) override {
        return std::make_unique<Dx9GpuContext>(*this, kind);
    }
    uint32_t ReadRegister(uint32_t number) override { return registers[number]; }
    void WriteRegister(uint32_t number, uint32_t value) override {
        registers[number] = value;
        order.push_back(number);
    }

    std::map<uint32_t, uint32_t> registers;  // values by number
    std::vector<uint32_t> order;             // numbers of the registers that were written
};

// Registers of the first display pipe, which shows the plane. Those of the second one are 0x300 further on.
constexpr uint32_t kEnable = 0x1A1C, kFormatBits = 0x1A1F, kAddress = 0x1A20, kAddressHigh = 0x1A22,
                   kBottomRight = 0x1A26, kUpdateLock = 0x1A27, kFlipControl = 0x1A29, kPendingFlips = 0x1A2A,
                   kUnlockNotice = 0x1AEF, kSecondPipe = 0x300;
// Registers of early displays.
constexpr uint32_t kEarlyEnable = 0x1860, kEarlyAddress = 0x1864, kEarlyUpdateLock = 0x186B,
                   kEarlyUnlockNotice = 0x194D, kEarlyKeyControl = 0x18C0, kEarlyOverlayKey = 0x18C8;

constexpr PlaneRequest kRgb{.format = SurfaceFormat::XRGB8888,
                            .width = 64,
                            .height = 32,
                            .pipes = 1,           // a bit for each pipe
                            .fewestSurfaces = 3,  // the library tries to create four
                            .mode = PlaneMode::InStream};

/// The request with another mode and format.
PlaneRequest With(PlaneRequest request, PlaneMode mode, SurfaceFormat format = SurfaceFormat::XRGB8888) {
    request.mode = mode;
    request.format = format;
    return request;
}

/// A device, whose display registers are read and written by their numbers.
struct Bench {
    explicit Bench(const sim::Chip& chip = sim::kChip130) : bed({.chip = chip}) {}

    uint32_t& operator[](uint32_t number) { return device.registers[number]; }

    SurfaceBed bed;
    RegisterDevice device{bed};
};

TEST(DisplayPlane, WritesAllRegistersOfAFlipUnderOneLock) {
    struct Case {
        sim::Chip chip;
        bool isEarly;
        std::map<uint32_t, uint32_t> expected;  // registers and their values
    };
    const uint32_t pitch = 64;  // pixels
    const Case cases[] = {
        {sim::kChip130,
         false,
         {{kEnable, 1},
          {0x1A1D, 0x100002},    // format and memory layout
          {kFormatBits, 0x400},  // was 0x7F0; bits 4 to 9 are for the format
          {0x1A21, pitch},
          {0x1A25, 0x20003},         // left and top edge
          {kBottomRight, 0x280017},  // right and bottom edge
          {kUpdateLock, 0},          // unlocked again
          {kFlipControl, 1},         // flips are switched on
          {kUnlockNotice, 16},
          {0x1A53, 4},           // colour key: on
          {0x1A54, 0xFFFF0000},  // its mask, and the three components
          {0x1A55, 0x110011},
          {0x1A56, 0x220022},
          {0x1A57, 0x330033}}},
        // The same values, except for the colour key's switch, in other registers.
        {sim::kChip130,
         true,
         {{kEarlyEnable, 1},
          {0x1861, 0x100002},
          {0x1866, pitch},
          {0x1869, 0x20003},
          {0x186A, 0x280017},
          {kEarlyUpdateLock, 0},
          {0x186D, 1},
          {kEarlyUnlockNotice, 16},
          {kEarlyKeyControl, 2},
          {0x18C7, 0xFFFF0000},
          {0x18C4, 0x110011},
          {0x18C5, 0x220022},
          {0x18C6, 0x330033}}},
    };
    for (const auto& [chip, isEarly, expected] : cases) {
        Bench bench(chip);
        bench[kFormatBits] = 0x7F0;
        PlaneRing plane(bench.device, isEarly ? PlaneRegisters::kEarly : PlaneRegisters::Of(chip.family));
        ASSERT_EQ(plane.Create(kRgb), Status::Ok);
        // Settings are only written with the next flip.
        plane.SetDestination({2, 3, 40, 23});  // left, top, right and bottom edge
        plane.SetGraphicsKey(0x112233);
        plane.RequestSurfaceUpdate();
        plane.CommitIndex(1);
        for (const auto& [number, value] : expected) EXPECT_EQ(bench[number], value) << std::hex << number;
        const uint64_t address = plane.GetSurface(1)->MainPlane()->GetGpuAddress();
        EXPECT_EQ(bench[isEarly ? kEarlyAddress : kAddress], uint32_t(address));
        EXPECT_EQ(bench[kAddressHigh], isEarly ? 0 : uint32_t(address >> 32));
        EXPECT_EQ(plane.GetCurrentIndex(), 1u) << "each flip adds 1 to the index, whichever surface it shows";
        // The display applies the registers that are written between the lock and the unlock.
        const uint32_t lock = isEarly ? kEarlyUpdateLock : kUpdateLock;
        const auto first = std::ranges::find(bench.device.order, lock);
        EXPECT_LT(first, std::ranges::find(bench.device.order, isEarly ? kEarlyEnable : kEnable));
        EXPECT_EQ(std::ranges::count(bench.device.order, lock), 2) << "locked and unlocked, once each";
        EXPECT_EQ(bench.device.order.back(), isEarly ? kEarlyUnlockNotice : kUnlockNotice);
    }
}

TEST(DisplayPlane, FlipsByTheCommandStreamIfOnlyTheSurfaceChanges) {
    Bench bench;
    PlaneRing plane(bench.device);
    ASSERT_EQ(plane.Create(kRgb), Status::Ok);
    plane.CommitIndex(2);
    EXPECT_TRUE(bench.device.order.empty());
    // The commands are pairs of a register and its value. Displays expect 0x20 for a ring of four surfaces.
    // Bit 0 of the address starts the flip.
    const auto& dwords = bench.bed.bed.journal.submissions.back().dwords;
    const auto flip = std::ranges::find(dwords, kFlipControl);
    ASSERT_GE(dwords.end() - flip, 6);
    const uint64_t address = plane.GetSurface(2)->MainPlane()->GetGpuAddress();
    EXPECT_EQ(std::vector(flip, flip + 6),
              (std::vector<uint32_t>{kFlipControl, 0x20, kAddressHigh, uint32_t(address >> 32), kAddress,
                                     uint32_t(address) | 1}));
    EXPECT_EQ(plane.GetCurrentIndex(), 1u);

    // In the immediate mode, the CPU writes the registers. The index continues after the surface that is
    // shown, the last of four.
    PlaneRing immediate(bench.device);
    ASSERT_EQ(immediate.Create(With(kRgb, PlaneMode::Immediate)), Status::Ok);
    immediate.CommitIndex(3);
    EXPECT_EQ(bench[kAddress], uint32_t(immediate.GetSurface(3)->MainPlane()->GetGpuAddress()));
    EXPECT_EQ(immediate.GetCurrentIndex(), 0u);
}

TEST(DisplayPlane, StopsWaitingForADisplayUpdateThatNeverEnds) {
    Bench bench;
    PlaneRing plane(bench.device);
    ASSERT_EQ(plane.Create(kRgb), Status::Ok);
    // Of the four surfaces, one is on the display and one is for the next picture, so two flips may wait at
    // most.
    bench[kPendingFlips] = 1;
    EXPECT_FALSE(plane.IsFlipPending());
    bench[kPendingFlips] = 2;
    EXPECT_TRUE(plane.IsFlipPending());
    plane.SetPipes(2);  // only the second one
    EXPECT_FALSE(plane.IsFlipPending());
    bench[kPendingFlips + kSecondPipe] = 2;
    EXPECT_TRUE(plane.IsFlipPending());
    // The display says forever that an update is under way. The settings are written all the same.
    constexpr uint32_t kUpdatePending = 2;
    bench[kUpdateLock + kSecondPipe] = kUpdatePending;
    plane.SetDestination({0, 0, 8, 8});
    plane.CommitIndex(0);
    EXPECT_EQ(bench[kBottomRight + kSecondPipe], 0x80008u) << "8 x 8 pixels";
    plane.Disable();
    EXPECT_EQ(bench[kBottomRight + kSecondPipe], 0u);
}

TEST(DisplayPlane, SplitsColorKeysIntoTheComponentsOfItsFormat) {
    struct Case {
        SurfaceFormat format;
        uint32_t color;
        std::array<uint32_t, 3>
            expected;  // for each component, the lowest and the highest value (upper half)
    };
    const uint32_t all = 1023 << 16;  // from 0 to 1023: of YUV, only luma is compared
    const Case cases[] = {
        {SurfaceFormat::XRGB8888, 0x112233, {0x110011, 0x220022, 0x330033}},
        {SurfaceFormat::RGB565, 0x0821 | 0x1000, {0x30003, 0x10001, 0x10001}},  // red is 3, the others 1
        {SurfaceFormat::ARGB1555, 0x0421, {0x10001, 0x10001, 0x10001}},         // all are 1
        {SurfaceFormat::NV12, 0x4455, {0x550055, all, all}},                    // luma is the lowest byte
        {SurfaceFormat::UYVY, 0x4455, {0x440044, all, all}},                    // luma is the second byte
    };
    for (const auto& [format, color, expected] : cases) {
        Bench bench;
        PlaneRing plane(bench.device, PlaneRegisters::kEarly);
        ASSERT_EQ(plane.Create(With(kRgb, PlaneMode::Immediate, format)), Status::Ok) << uint32_t(format);
        plane.SetOverlayKey(color);
        plane.CommitIndex(0);
        EXPECT_EQ(bench[kEarlyKeyControl], 0x10300u) << "the key is switched on";
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_EQ(bench[kEarlyOverlayKey + i], expected[i]) << uint32_t(format);
        plane.SetOverlayKey({});
        plane.CommitIndex(0);
        EXPECT_EQ(bench[kEarlyKeyControl], 0u);
    }
}

TEST(DisplayPlane, RefusesOtherSettingsUntilItsSurfacesAreReleased) {
    Bench bench;
    PlaneRing plane(bench.device);
    // There is no such mode, and displays can't show the format.
    EXPECT_EQ(plane.Create(With(kRgb, PlaneMode::None)), Status::Failed);
    EXPECT_EQ(plane.Create(With(kRgb, PlaneMode::InStream, SurfaceFormat::P010)), Status::Failed);
    // The host has memory for two surfaces, and then for three.
    bench.bed.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/1, /*after=*/2);
    EXPECT_EQ(plane.Create(kRgb), Status::Failed) << "two surfaces are not enough";
    EXPECT_EQ(plane.GetSurface(0), nullptr);
    bench.bed.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/1, /*after=*/3);
    EXPECT_EQ(plane.Create(kRgb), Status::Ok);
    EXPECT_EQ(plane.GetSurfaceCount(), 3u);
    // The plane has surfaces now: the same request is fine, but no other mode or format.
    EXPECT_EQ(plane.Create(kRgb), Status::Ok);
    EXPECT_EQ(plane.Create(With(kRgb, PlaneMode::Immediate)), Status::Failed);
    EXPECT_EQ(plane.Create(With(kRgb, PlaneMode::InStream, SurfaceFormat::RGB565)), Status::Failed);
    plane.Release();
    EXPECT_EQ(plane.Create(With(kRgb, PlaneMode::FieldPairs)), Status::Ok);
    EXPECT_NE(plane.GetSurface(3, /*second=*/true), plane.GetSurface(3)) << "each field has a surface";
    EXPECT_EQ(plane.GetSurface(4), nullptr);
    plane.Release();
    EXPECT_EQ(plane.Create(With(kRgb, PlaneMode::NoSurfaces)), Status::Ok);
    EXPECT_EQ(plane.GetSurface(0), nullptr);
    plane.CommitIndex(0);  // no surface to show
}

}  // namespace
}  // namespace mmd::plane_ring_test
