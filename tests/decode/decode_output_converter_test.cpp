#include "decode/decode_output_converter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <vector>

#include "decode/decode_bed.h"
#include "simulator/player/clip_player.h"

namespace mmd::decode_output_converter_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// What the GPU was asked for: surfaces by their format, or the rows of planes.
std::vector<std::string> passes;
Status answer = Status::Ok;

Status Pack(VideoSurface& destination, VideoSurface& source, PlaneRole) {
    passes.push_back("pack " + std::string(GetSurfaceFormatName(source.GetFormat())) + " to " +
                     std::string(GetSurfaceFormatName(destination.GetFormat())));
    return answer;
}
Status Unpack(HwSurface& luma, HwSurface& chroma, HwSurface& packed, PlaneRole) {
    passes.push_back("unpack " + std::to_string(packed.height) + " to " + std::to_string(luma.height) +
                     " and " + std::to_string(chroma.height));
    return answer;
}
Status Copy(HwSurface& destination, HwSurface& source) {
    passes.push_back("copy " + std::to_string(source.height) + " to " + std::to_string(destination.height));
    return answer;
}

struct ConverterBed : DecodeBed {
    ConverterBed() : DecodeBed({}) {
        passes.clear();
        answer = Status::Ok;
    }
    OwnedSurface Create(SurfaceFormat format, uint32_t width = 320, uint32_t height = 192) {
        OwnedSurface surface;
        EXPECT_EQ(CreateSurface(environment.device, surface, width, height, format), Status::Ok);
        return surface;
    }

    DecodeOutputConverter converter{environment, {Pack, Unpack, Copy}};
};

TEST(DecodeOutputConverter, SurfacesTakeTurns) {
    ConverterBed bed;
    const OwnedSurface target = bed.Create(SurfaceFormat::NV12);
    const OwnedSurface larger = bed.Create(SurfaceFormat::NV12, 640, 384);
    const auto take = [&](const OwnedSurface& like) {
        return bed.converter.TakeSurface(*like, SurfaceFormat::YUY2);
    };
    VideoSurface* const first = take(target);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->GetFormat(), SurfaceFormat::YUY2);
    std::set<VideoSurface*> all{first};
    while (all.size() < 32) ASSERT_TRUE(all.insert(take(target)).second);
    EXPECT_EQ(take(target), first);

    bed.bed.faults.FailAllocation(1);
    EXPECT_FALSE(take(larger));
    VideoSurface* const second = take(larger);
    ASSERT_TRUE(second);
    EXPECT_EQ(second->GetWidth(), 640u);
    EXPECT_EQ(second->GetHeight(), 384u);
}

TEST(DecodeOutputConverter, DrawsPicturesIntoTargets) {
    struct Case {
        OutputConversion conversion;
        SurfaceFormat picture, target;
        std::vector<std::string> passes;
    };
    const Case cases[] = {
        {OutputConversion::None, SurfaceFormat::NV12, SurfaceFormat::NV12, {}},
        {OutputConversion::Format, SurfaceFormat::NV12, SurfaceFormat::YUY2, {"pack NV12 to YUY2"}},
        {OutputConversion::Scaler, SurfaceFormat::YUY2, SurfaceFormat::NV12, {"unpack 192 to 192 and 96"}},
        {OutputConversion::Scaler,
         SurfaceFormat::YUY2,
         SurfaceFormat::NV12Tiled,
         {"unpack 192 to 192 and 96", "copy 192 to 192", "copy 96 to 96"}},
    };
    ConverterBed bed;
    DecodeOutputConverter without(bed.environment);
    for (const Case& test : cases) {
        const OwnedSurface picture = bed.Create(test.picture), target = bed.Create(test.target);
        target->SetFormat(test.target);  // without a setting, the allocator makes a plain one
        picture->SetGpuAccessible(true);
        const auto convert = [&](DecodeOutputConverter& converter) {
            return converter.Convert(test.conversion, PlaneRole::Frame, *picture, *target);
        };
        const Status failure = test.passes.empty() ? Status::Ok : Status::Failed;
        EXPECT_EQ(convert(without), failure);
        answer = Status::Failed;
        EXPECT_EQ(convert(bed.converter), failure);
        EXPECT_FALSE(target->IsGpuAccessible());

        answer = Status::Ok;
        passes.clear();
        EXPECT_EQ(convert(bed.converter), Status::Ok);
        EXPECT_EQ(passes, test.passes);
        EXPECT_EQ(target->IsGpuAccessible(), !test.passes.empty()) << "the CPU's copy is outdated";
    }
}

/// Images with more chroma than the target has room for.
TEST(DecodeOutputConverter, BringsImagesIntoTargetsOfAnotherLayout) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::Clip packed = sim::OpenClip("jpeg_422.mjpeg");
        sim::Clip planar = packed;
        planar.stream.format = sim::kNv12;
        sim::ClipPlayer usual(device, packed), other(device, planar);
        while (usual.HasNext()) {
            const sim::SurfaceHandle wanted = usual.NextTarget(), target = other.NextTarget();
            ASSERT_EQ(usual.DecodeNext(), 0u);
            ASSERT_EQ(other.DecodeNext(), 0u);
            for (const uint32_t y : {0u, 40u, 90u}) {
                const auto words = device.View(wanted).Row(0, y), luma = device.View(target).Row(0, y);
                const auto chroma = device.View(target).Row(1, y / 2);
                for (size_t x = 0; x < 64; x += 2) {
                    EXPECT_EQ(luma[x], words[2 * x]);
                    EXPECT_NEAR(std::to_integer<int>(chroma[x]), std::to_integer<int>(words[2 * x + 1]), 24);
                }
            }
        }
    }
}

}  // namespace
}  // namespace mmd::decode_output_converter_test
