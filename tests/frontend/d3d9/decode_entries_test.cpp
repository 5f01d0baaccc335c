#include "frontend/d3d9/decode_entries.h"

#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "decode/codec_profiles.h"
#include "frontend/d3d9/host_result.h"
#include "frontend/d3d9/mmd_decode_device.h"
#include "gpu/dx9_surface.h"
#include "mmd/caps_records.h"
#include "module/adapter_core.h"
#include "module/dx9_device.h"
#include "module/object_registry.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/host/testbed.h"
#include "support/failing_heap.h"
#include "support/plain_decoder.h"

namespace mmd {
namespace {

using namespace host_result;
using enum DeviceEntry;
using sim::Testbed;
using sim::TestPicture;

constexpr HostDecodeConfig kConfig{};

HostDecodeDeviceRequest RequestFor(const Guid& profile, uint32_t width = 320, uint32_t height = 240) {
    return {.profile = &profile, .width = width, .height = height, .config = &kConfig};
}

/// An application that decodes with `PlainDecoder` on a device of its own.
class Application {
public:
    /// The Direct3D 9 format numbers of the buffers.
    enum Kind : uint32_t { kParameters = 150, kSliceControl = 155, kBitstream = 156 };

    explicit Application(sim::Dx9Device& device)
        : dx9(device),
          target(dx9.CreateSurface({.width = 320, .height = 240, .use = sim::Use::DecodeTarget})) {
        auto decodeDevice =
            std::make_unique<MmdDecodeDevice>(static_cast<MmdDx9Device&>(*dx9.Library()), PlainDecoder::Find);
        EXPECT_EQ(decodeDevice->CreateDecoder(RequestFor(profile::kH264)), kOk);
        decoder = reinterpret_cast<HostHandle>(decodeDevice.release());
        for (const Kind kind : {kParameters, kBitstream, kSliceControl}) {
            const sim::SurfaceHandle surface = dx9.CreateSurface(
                {.width = 4096, .height = 1, .format = kind, .use = sim::Use::CompressedBuffer});
            buffers.push_back({.resource = surface.resource});
        }
        Fill(1, std::vector<std::byte>(256, std::byte{0x5A}));
        Fill(2, PlainDecoder::SliceOf(256));
    }
    ~Application() { EXPECT_EQ(dx9.Call<DestroyDecodeDevice>(decoder), kOk); }

    void Fill(size_t buffer, std::span<const std::byte> data) {
        std::ranges::copy(data, dx9.View({buffers[buffer].resource}).bytes.begin());
        buffers[buffer].dataSize = static_cast<uint32_t>(data.size());
    }
    uint32_t Begin() {
        const uint32_t result =
            dx9.Call<SetDecodeRenderTarget>(HostDecodeTarget{decoder, target.resource, target.subresource});
        return result == kOk ? dx9.Call<DecodeBeginFrame>(HostDecodeFrame{decoder}) : result;
    }
    uint32_t Execute() {
        return dx9.Call<DecodeExecute>(HostDecodeBuffers{
            .decoder = decoder, .count = uint32_t(buffers.size()), .buffers = buffers.data()});
    }
    uint32_t End() { return dx9.Call<DecodeEndFrame>(HostDecodeFrame{decoder}); }
    uint32_t Decode(uint32_t number) {
        const PlainDecoder::Parameters parameters{number, 320, 240};
        Fill(0, std::as_bytes(std::span(&parameters, 1)));
        for (const uint32_t result : {Begin(), Execute(), End()}) {
            if (result != kOk) return result;
        }
        return kOk;
    }
    uint32_t Extend(uint32_t function, const HostPrivateData* input, const HostPrivateData* output) {
        return dx9.Call<DecodeExtensionExecute>(
            HostDecodeExtension{.decoder = decoder, .function = function, .input = input, .output = output});
    }

    /// Whether the target shows this picture.
    bool Shows(uint32_t number) {
        const sim::SurfaceView view = dx9.View(target);
        const TestPicture expected{static_cast<uint8_t>(PlainDecoder::kCodec), number,
                                   sim::Crc32(std::vector<std::byte>(256, std::byte{0x5A}))};
        return TestPicture::Read(view.bytes, view.layout.Pitch(), 320) == expected;
    }

    sim::Dx9Device& dx9;
    sim::SurfaceHandle target;
    HostHandle decoder = 0;
    std::vector<HostCompressedBuffer> buffers;
};

TEST(DecodeEntries, DecodePictures) {
    Testbed bed;
    Application application(bed.OpenDx9());
    ASSERT_EQ(application.Begin(), kOk);
    const sim::SurfaceView view = application.dx9.View(application.target);
    EXPECT_EQ(view.Row(0, 0)[0], std::byte{0});
    EXPECT_EQ(view.Row(1, 0)[0], std::byte{0x80}) << "black before the first picture";
    for (uint32_t number = 1; number <= 40; ++number) {
        ASSERT_EQ(application.Decode(number), kOk);
        ASSERT_TRUE(application.Shows(number));
    }
}

TEST(DecodeEntries, CreateDecodersThatTheAdapterHas) {
    constexpr Guid kUnknown{0x12345678};
    struct Case {
        const char* name;
        sim::HostDescription host;
        HostDecodeDeviceRequest request;
        uint32_t result;
    };
    const Case cases[] = {
        {"no such profile", {}, RequestFor(kUnknown), kFailed},
        {"no profile", {}, {.config = &kConfig}, kFailed},
        {"no configuration", {}, {.profile = &profile::kH264, .width = 320, .height = 240}, kFailed},
        {"too large", {}, RequestFor(profile::kH264, 32768, 32768), kFailed},
        {"codec of newer GPUs", {}, RequestFor(profile::kAv1), kOk},
        {"codec without a decoder", {}, RequestFor(profile::kPrivate6), kOk},
        {"above standard definition",
         {.settings = {{"VForceMPEG2SDOnly", "1"}}},
         RequestFor(profile::kMpeg2, 1280, 720),
         kFailed},
    };
    for (const Case& test : cases) {
        Testbed bed(test.host);
        sim::Dx9Device& dx9 = bed.OpenDx9();
        HostDecodeDeviceRequest request = test.request;
        EXPECT_EQ(dx9.Call<CreateDecodeDevice>(request), test.result) << test.name;
        ASSERT_EQ(request.decoder != 0, test.result == kOk) << test.name;
        if (request.decoder == 0) continue;
        EXPECT_EQ(dx9.Call<DecodeBeginFrame>(HostDecodeFrame{request.decoder}), kUnexpected) << test.name;
        EXPECT_EQ(dx9.Call<DecodeExecute>(HostDecodeBuffers{request.decoder}), kUnexpected) << test.name;
        EXPECT_EQ(dx9.Call<DecodeEndFrame>(HostDecodeFrame{request.decoder}), kUnexpected) << test.name;
        EXPECT_EQ(dx9.Call<DestroyDecodeDevice>(request.decoder), kOk) << test.name;
    }
}

TEST(DecodeEntries, RefuseBadBuffers) {
    Testbed bed;
    Application application(bed.OpenDx9());
    ASSERT_EQ(application.Decode(1), kOk);
    const HostCompressedBuffer good = application.buffers[1];
    const auto size = uint32_t(application.dx9.Facts({good.resource}).bytes);

    HostCompressedBuffer taken = good, behind = good, wrapping = good, large = good;
    taken.resource = application.buffers[0].resource;  // holds the parameters
    behind.dataOffset = size - 255;
    wrapping.dataOffset = UINT32_MAX - 100;
    large.dataSize = size + 1;
    for (const HostCompressedBuffer& bad : {taken, behind, wrapping, large}) {
        application.buffers[1] = bad;
        ASSERT_EQ(application.Begin(), kOk);
        EXPECT_EQ(application.Execute(), kOutOfMemory);
        EXPECT_EQ(application.End(), kOk) << "nothing to submit";
        application.buffers[1] = good;
        ASSERT_EQ(application.Decode(2), kOk);
        EXPECT_TRUE(application.Shows(2));
    }

    ASSERT_EQ(application.Begin(), kOk);
    bed.faults.Fail(sim::Callback::QueryAllocationInfo);
    EXPECT_EQ(application.Execute(), kOutOfMemory) << "no surface of the library's";
    EXPECT_EQ(application.dx9.Call<DecodeExecute>(HostDecodeBuffers{application.decoder, 1}), kOutOfMemory);
    EXPECT_EQ(application.dx9.Call<DecodeExecute>(HostDecodeBuffers{application.decoder}), kOk);
    application.buffers[1].dataOffset = 64;
    application.buffers[1].dataSize = 192;
    ASSERT_EQ(application.Begin(), kOk);
    EXPECT_EQ(application.Execute(), kOutOfMemory) << "the slice is longer than what is left";
    application.buffers[1] = good;
    EXPECT_EQ(application.Decode(3), kOk);
}

TEST(DecodeEntries, RefuseNothing) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    for (size_t entry = static_cast<size_t>(CreateDecodeDevice);
         entry <= static_cast<size_t>(DecodeExtensionExecute); ++entry) {
        const auto call = dx9.Table().entries[entry];
        std::array<uint64_t, 8> noDecoder{};
        EXPECT_EQ(call(dx9.Handle(), nullptr), kFailed) << entry;
        EXPECT_EQ(call(0, noDecoder.data()), kFailed) << entry;
        if (entry != static_cast<size_t>(DestroyDecodeDevice)) {
            EXPECT_EQ(call(dx9.Handle(), noDecoder.data()), kFailed) << entry;
        }
    }
}

TEST(DecodeEntries, ServeExtensions) {
    Testbed bed;
    Application application(bed.OpenDx9());
    ASSERT_EQ(application.Decode(77), kOk);

    std::array<uint32_t, 10> in{}, out{};
    const HostPrivateData input{in.data(), sizeof(in)}, output{out.data(), sizeof(out)}, none{};
    EXPECT_EQ(application.Extend(0x725, nullptr, &output), kOk);
    EXPECT_EQ(std::memcmp(out.data(), &application.decoder, sizeof(application.decoder)), 0);
    EXPECT_EQ(application.Extend(0x107, nullptr, &output), kOk) << "only the low byte counts";
    EXPECT_EQ(out[0], 77u);

    struct Case {
        uint32_t function;
        const HostPrivateData *input, *output;
        uint32_t result;
    };
    const HostPrivateData shortInput{in.data(), 39}, shortOutput{out.data(), 7};
    const Case cases[] = {
        {0x725, nullptr, nullptr, kUnexpected},
        {0x725, nullptr, &shortOutput, kUnexpected},
        {0x800, nullptr, nullptr, kFailed},
        {0x801, nullptr, nullptr, kFailed},
        {1, &none, nullptr, kOk},
        {1, nullptr, nullptr, kUnexpected},
        {0x101, &input, &output, kUnexpected},
        {7, nullptr, nullptr, kUnexpected},
        {7, nullptr, &none, kNotAvailable},
        {150, &input, &none, kUnexpected},
        {150, &shortInput, &output, kInvalidArgument},
        {150, &input, &shortOutput, kInvalidArgument},
        {151, &input, &output, kOk},
        {151, &input, nullptr, kUnexpected},
        {2, &input, &output, kUnexpected},
    };
    for (const auto& [function, given, wanted, result] : cases) {
        EXPECT_EQ(application.Extend(function, given, wanted), result) << function;
    }

    enum Word { kMode = 6, kWidth, kHeight, kKind };
    in[kMode] = 1;
    in[kWidth] = 320;
    EXPECT_EQ(application.Extend(150, &input, &output), kInvalidArgument) << "no height";
    in[kHeight] = 240;
    in[kKind] = 3;
    EXPECT_EQ(application.Extend(150, &input, &output), kInvalidArgument) << "no such kind";
    EXPECT_EQ(application.Decode(78), kOk);
}

/// Hears what the entries announce.
class NoticeListener : public TrackedObject {
public:
    explicit NoticeListener(MmdDeviceBase& device) : device_(device) {
        ObjectRegistry::Get()->Register(this, &device_, NoticeKind::DecodeDevice);
    }
    ~NoticeListener() override {
        ObjectRegistry::Get()->Unregister(this, &device_, NoticeKind::DecodeDevice);
    }
    void OnRegistryNotification(RegistryNotice& notice) override { begins.push_back(notice.flag); }

    std::vector<bool> begins;

private:
    MmdDeviceBase& device_;
};

TEST(DecodeEntries, AnnounceDecoders) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    NoticeListener listener(*dx9.Library()), other(*bed.OpenDx9().Library());
    HostDecodeDeviceRequest request = RequestFor(profile::kAv1);
    ASSERT_EQ(dx9.Call<CreateDecodeDevice>(request), kOk);
    ASSERT_EQ(dx9.Call<DestroyDecodeDevice>(request.decoder), kOk);
    EXPECT_THAT(listener.begins, testing::ElementsAre(true, false, true, false));
    EXPECT_TRUE(other.begins.empty());
    EXPECT_TRUE(dx9.Library()->WaitEvent(NoticeKind::DecodeDevice, platform::ms(0)));
}

TEST(DecodeEntries, SurviveRefusalsOfTheHost) {
    using enum sim::Callback;
    Testbed bed;
    Application application(bed.OpenDx9());
    for (const sim::Callback callback : {DeviceFromHandle, LockAllocation, AcquireCommandBuffer, ColorFill,
                                         CreateObject, LockAllocationEx}) {
        application.target =
            application.dx9.CreateSurface({.width = 320, .height = 240, .use = sim::Use::DecodeTarget});
        bed.faults.Fail(callback);
        application.Decode(1);
        bed.faults.TakeFailure(callback);
        ASSERT_EQ(application.Decode(2), kOk) << callback;
        EXPECT_TRUE(application.Shows(2)) << callback;
    }
}

TEST(DecodeEntries, AllocateNothingForAPicture) {
    Testbed bed;
    Application application(bed.OpenDx9());
    for (uint32_t number = 1; number < 40; ++number) ASSERT_EQ(application.Decode(number), kOk);
    const size_t before = CountedAllocations();
    for (uint32_t number = 40; number < 50; ++number) ASSERT_EQ(application.Decode(number), kOk);
    EXPECT_EQ(CountedAllocations(), before);
}

TEST(DecodeEntries, ServeManyDevicesAtOnce) {
    for (const char* multiThread : {"0", "1"}) {
        Testbed bed({.settings = {{"EnableDx9MTDecoder", multiThread}}});
        bed.OpenAdapter();
        std::vector<sim::Dx9Device*> devices;
        for (int i = 0; i < 4; ++i) devices.push_back(&bed.OpenDx9());
        std::vector<std::jthread> threads;
        for (sim::Dx9Device* device : devices) {
            threads.emplace_back([device] {
                for (int round = 0; round < 3; ++round) {
                    Application application(*device);
                    for (uint32_t number = 1; number <= 10; ++number) {
                        EXPECT_EQ(application.Decode(number), kOk);
                        EXPECT_TRUE(application.Shows(number));
                    }
                }
            });
        }
    }
}

}  // namespace
}  // namespace mmd
