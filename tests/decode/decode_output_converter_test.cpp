#include "decode/decode_output_converter.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <vector>

#include "decode/decode_bed.h"
#include "decode/decode_session.h"
#include "mmd/mjpeg_records.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"

namespace mmd::decode_output_converter_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// The buffers of a picture in a Motion JPEG clip.
constexpr size_t kParameters = 0, kImage = 1;

/// The passes that the converter has asked the GPU for, in words: with the formats of the surfaces, or the
/// numbers of rows in the planes.
std::vector<std::string> passes;
/// What the GPU's passes return.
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

/// A converter whose GPU passes only record that they were called.
struct ConverterBed : DecodeBed {
    ConverterBed() : DecodeBed({}) {
        passes.clear();
        answer = Status::Ok;
    }
    OwnedSurface Create(SurfaceFormat format, uint32_t width = 320, uint32_t height = 192) {
        OwnedSurface surface;
        EXPECT_EQ(CreateSurface(environment.device, surface, width, height, format,
                                PictureRequest(/*isProtected=*/false)),
                  Status::Ok);
        return surface;
    }

    DecodeOutputConverter converter{environment, {Pack, Unpack, Copy}};
};

/// The engine decodes into these surfaces, which are then converted for the application's targets.
TEST(DecodeOutputConverter, ReusesASurfaceAfterThirtyTwoPictures) {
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
    constexpr size_t kSurfaces = 32;
    while (all.size() < kSurfaces) ASSERT_TRUE(all.insert(take(target)).second);
    EXPECT_EQ(take(target), first);
    EXPECT_EQ(bed.converter.TakeSurface(*target, SurfaceFormat::NV12)->GetFormat(), SurfaceFormat::NV12);

    // A larger target needs a new surface. If its allocation fails, the next call tries again.
    bed.bed.faults.FailAllocation(1);  // the GPU has no memory for the next surface
    EXPECT_FALSE(take(larger));
    VideoSurface* const second = take(larger);
    ASSERT_TRUE(second);
    EXPECT_EQ(second->GetWidth(), 640u);
    EXPECT_EQ(second->GetHeight(), 384u);
}

TEST(DecodeOutputConverter, PacksNv12ToYuy2AndUnpacksYuy2ToNv12) {
    struct Case {
        OutputConversion conversion;
        SurfaceFormat picture, target;
        std::vector<std::string> passes;  ///< expected, as the functions above record them
    };
    const Case cases[] = {
        {OutputConversion::None, SurfaceFormat::NV12, SurfaceFormat::NV12, {}},
        {OutputConversion::ToYuy2, SurfaceFormat::NV12, SurfaceFormat::YUY2, {"pack NV12 to YUY2"}},
        {OutputConversion::ToNv12, SurfaceFormat::YUY2, SurfaceFormat::NV12, {"unpack 192 to 192 and 96"}},
        {OutputConversion::ToNv12,
         SurfaceFormat::YUY2,
         SurfaceFormat::NV12Tiled,
         {"unpack 192 to 192 and 96", "copy 192 to 192", "copy 96 to 96"}},
    };
    ConverterBed bed;
    DecodeOutputConverter withoutPasses(bed.environment);
    for (const Case& test : cases) {
        const OwnedSurface picture = bed.Create(test.picture), target = bed.Create(test.target);
        target->SetFormat(test.target);  // without a setting, the allocator creates a linear one
        picture->SetNeedsCpuCopy(true);
        const auto convert = [&](DecodeOutputConverter& converter) {
            return converter.Convert(test.conversion, PlaneRole::Frame, *picture, *target);
        };
        // A conversion fails if the converter has no passes, or if a pass fails. The CPU's copy of the target
        // stays valid then.
        const Status failure = test.passes.empty() ? Status::Ok : Status::Failed;
        EXPECT_EQ(convert(withoutPasses), failure);
        answer = Status::Failed;
        EXPECT_EQ(convert(bed.converter), failure);
        EXPECT_FALSE(target->NeedsCpuCopy());

        answer = Status::Ok;
        passes.clear();
        EXPECT_EQ(convert(bed.converter), Status::Ok);
        EXPECT_EQ(passes, test.passes);
        EXPECT_EQ(target->NeedsCpuCopy(), !test.passes.empty()) << "a pass makes the CPU's copy outdated";
    }
}

/// A row of a picture: luma, Cb and Cr.
using Samples = std::array<std::vector<int>, 3>;

/// Reads a row of an NV12 or YUY2 surface. With NV12, two luma rows share a chroma row.
Samples ReadRow(const sim::SurfaceView& surface, uint32_t y) {
    Samples row;
    const auto at = [&](size_t plane, uint32_t line, size_t byte) {
        return std::to_integer<int>(surface.Row(plane, line)[byte]);
    };
    const bool isPacked = surface.layout.format == sim::kYuy2;
    for (size_t x = 0; x < surface.layout.width; ++x) {
        row[0].push_back(isPacked ? at(0, y, 2 * x) : at(0, y, x));
        row[1 + x % 2].push_back(isPacked ? at(0, y, 2 * x + 1) : at(1, y / 2, x));
    }
    return row;
}

/// A row of an image that a software decoder has decoded. Its planes all have full size. As `ReadRow` does,
/// this returns a Cb sample for each even column, and a Cr sample for each odd one.
Samples RowOf(const sim::Frame& image, uint32_t y) {
    Samples row;
    for (size_t x = 0; x < image.width; ++x) {
        const size_t place = y * size_t{image.width} + x;
        row[0].push_back(image.planes[0][place]);
        row[1 + x % 2].push_back(image.planes[1 + x % 2][place]);
    }
    return row;
}

/// Fails if luma differs, or if a chroma plane differs by four steps of eight bits or more on average. Chroma
/// is resampled, and so isn't exactly that of the image.
void ExpectSimilarRows(const Samples& row, const Samples& wanted) {
    EXPECT_EQ(row[0], wanted[0]);
    for (const size_t part : {1, 2}) {
        int difference = 0;
        for (size_t x = 0; x < row[part].size(); ++x) difference += std::abs(row[part][x] - wanted[part][x]);
        EXPECT_LT(difference, 4 * static_cast<int>(row[part].size()));
    }
}

/// The chroma subsampling of the images (4:2:2 and 4:2:0) isn't that of the target.
TEST(DecodeOutputConverter, ConvertsJpegImagesBetweenYuy2AndNv12) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip143}) {
        for (const char* const film : {"jpeg_422.mjpeg", "jpeg_420.mjpeg"}) {
            SCOPED_TRACE(testing::Message() << film << " on " << chip.family);
            sim::Testbed bed({.chip = chip});
            sim::Dx9Device& device = bed.OpenDx9();
            const sim::Clip clip = sim::OpenClip(film);
            sim::Clip converted = clip;
            converted.stream.format = clip.stream.format == sim::kNv12 ? sim::kYuy2 : sim::kNv12;
            sim::ClipPlayer player(device, converted);
            for (const sim::Clip::Picture& picture : clip.pictures) {
                // The target has more rows than the image.
                const sim::SurfaceHandle target = player.NextTarget();
                ASSERT_EQ(player.DecodeNext(), 0u);
                const sim::Frame wanted = sim::DecodeJpeg(picture.buffers[kImage].data);
                // Some even and odd rows, as chroma rows may be shared by two.
                for (const uint32_t y : {0u, 41u, 90u})
                    ExpectSimilarRows(ReadRow(device.View(target), y), RowOf(wanted, y));
            }
        }
    }
}

/// Targets may have more rows than the image. The engine doesn't write these rows, and they mustn't bleed
/// into the image's last chroma row when that is resampled.
TEST(DecodeOutputConverter, DoesNotBlendRowsBelowTheImageIntoItsChroma) {
    // The images, and the height that the test writes into their headers. Only its lower byte has to change.
    constexpr std::pair<const char*, uint32_t> kImages[] = {{"jpeg_422.mjpeg", 179}, {"jpeg_420.mjpeg", 360}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        for (const auto& [name, height] : kImages) {
            SCOPED_TRACE(testing::Message() << name << " on " << chip.family);
            const sim::Clip film = sim::OpenClip(name);
            const uint32_t width = film.pictures[0].width;
            sim::PictureBuffers buffers = film.pictures[0].buffers;
            sim::ByteList& image = buffers[kImage].data;
            constexpr std::array kFrameHeader{std::byte{0xFF}, std::byte{0xC0}};
            constexpr ptrdiff_t kHeightsLowByte = 6;  // offset in the header
            std::ranges::search(image, kFrameHeader).begin()[kHeightsLowByte] = std::byte(height);

            sim::Testbed bed({.chip = chip});
            sim::Dx9Device& device = bed.OpenDx9();
            sim::VideoDecoder decoder(device, film.stream, width, height);
            const sim::SurfaceHandle target =
                device.CreateSurface({.width = width,
                                      .height = 384,
                                      .format = film.stream.format == sim::kNv12 ? sim::kYuy2 : sim::kNv12,
                                      .use = sim::Use::DecodeTarget});
            ASSERT_EQ(decoder.Decode(target, buffers), 0u);
            ExpectSimilarRows(ReadRow(device.View(target), height - 1),
                              RowOf(sim::DecodeJpeg(image), height - 1));
        }
    }
}

/// JPEG allows frame headers with a height of 0: a marker after the scan says the height then. The simulated
/// engine can't decode such images, and draws a test picture instead, which must reach the target all the
/// same.
TEST(DecodeOutputConverter, ConvertsJpegImagesWithoutAHeightInTheirHeader) {
    const sim::Clip clip = sim::OpenClip("jpeg_420.mjpeg");
    const uint32_t width = clip.pictures[0].width, height = clip.pictures[0].height;
    sim::PictureBuffers buffers = clip.pictures[0].buffers;
    constexpr std::array kFrameHeader{std::byte{0xFF}, std::byte{0xC0}};
    constexpr ptrdiff_t kHeight = 5;  // offset in the header, of two bytes
    std::fill_n(std::ranges::search(buffers[kImage].data, kFrameHeader).begin() + kHeight, 2, std::byte{});

    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    sim::VideoDecoder decoder(device, clip.stream, width, height);
    const sim::SurfaceHandle target = device.CreateSurface(
        {.width = width, .height = height, .format = sim::kYuy2, .use = sim::Use::DecodeTarget});
    constexpr uint32_t kSomeRow = 100;
    ASSERT_EQ(decoder.Decode(target, clip.pictures[0].buffers), 0u);
    const Samples last = ReadRow(device.View(target), kSomeRow);
    ASSERT_EQ(decoder.Decode(target, buffers), 0u);
    EXPECT_NE(ReadRow(device.View(target), kSomeRow), last) << "the target still has the last picture";
}

/// Only the image itself says its chroma subsampling. Some applications pass the parameters in an earlier
/// call.
TEST(DecodeOutputConverter, DetectsTheChromaSubsamplingOfEachJpegImage) {
    const std::array films{sim::OpenClip("jpeg_422.mjpeg"), sim::OpenClip("jpeg_420.mjpeg")};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::Clip::Picture& largest = films[1].pictures[0];
        sim::VideoDecoder decoder(device, films[0].stream, largest.width, largest.height);
        for (const uint32_t format : {sim::kNv12, sim::kYuy2}) {
            for (const size_t film : {0, 1, 0, 1}) {
                SCOPED_TRACE(testing::Message() << film << " to " << format << " on " << chip.family);
                const sim::Clip::Picture& picture = films[film].pictures[0];
                const sim::SurfaceHandle target = device.CreateSurface({.width = picture.width,
                                                                        .height = picture.height,
                                                                        .format = format,
                                                                        .use = sim::Use::DecodeTarget});
                const sim::PictureBuffers& all = picture.buffers;
                // The parameters come in a first call, the image in a second one.
                const sim::PictureBuffers calls[] = {{all[0]}, {all.begin() + 1, all.end()}};
                ASSERT_EQ(decoder.Decode(target, calls), 0u);
                constexpr uint32_t kSomeRow = 41;
                ExpectSimilarRows(ReadRow(device.View(target), kSomeRow),
                                  RowOf(sim::DecodeJpeg(picture.buffers[kImage].data), kSomeRow));
            }
        }
        EXPECT_THAT(bed.gpu.TakeFaults(), IsEmpty());
    }
}

/// The surface for the last image has less space for chroma. If the picture were decoded in spite of its
/// second image, the engine would write past the end of this surface.
TEST(DecodeOutputConverter, FailsPicturesWithTwoJpegImages) {
    const sim::Clip clip420 = sim::OpenClip("jpeg_420.mjpeg"), clip422 = sim::OpenClip("jpeg_422.mjpeg");
    const sim::Clip::Picture& picture = clip420.pictures[0];
    ConverterBed bed;
    const OwnedSurface target = bed.Create(SurfaceFormat::YUY2, picture.width, picture.height);
    DecodeSession session(bed.environment);
    const DecodeStreamInfo info{
        .width = picture.width, .height = picture.height, .codec = CodecFlag::MotionJpeg};
    ASSERT_EQ(session.CreateSubmitter(info), Status::Ok);
    ASSERT_EQ(session.CreateDecoder(info), Status::Ok);
    session.SetRenderTarget(target.get());

    const HostBuffer parameters{SurfaceFormat::PictureParamsData, picture.buffers[kParameters].data};
    const HostBuffer image{SurfaceFormat::BitStreamData, picture.buffers[kImage].data};
    const HostBuffer other{SurfaceFormat::BitStreamData, clip422.pictures[0].buffers[kImage].data};
    // One image with its parameters is decoded.
    session.BeginFrame();
    EXPECT_EQ(session.Execute(std::array{parameters, image}), Status::Ok);
    EXPECT_EQ(session.EndFrame(), Status::Ok);
    // Two images are refused, and so is the picture.
    session.BeginFrame();
    EXPECT_EQ(session.Execute(std::array{parameters}), Status::Ok);
    EXPECT_EQ(session.Execute(std::array{other, other}), Status::Failed) << "two images for one picture";
    EXPECT_EQ(session.EndFrame(), Status::Failed);
    session.Destroy();
}

/// On some GPUs, decoders wait for the first pictures of a stream by locking them. The simulated host refuses
/// to lock pictures that aren't converted yet, and reports each attempt as a fault.
TEST(DecodeOutputConverter, DoesNotLockPicturesBeforeTheirConversion) {
    sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    film.stream.format = sim::kNv12;
    sim::Testbed bed({.chip = sim::ChipFor(130, 1)});
    EXPECT_EQ(sim::ClipPlayer(bed.OpenDx11(), film).DecodeNext(), 0u);
}

/// Cameras may send the two fields of a frame as separate images. Decoding each field fails once before it
/// succeeds, as the host has no command buffer: the second attempt must still write to the field's own lines.
/// Only luma is compared, as chroma is resampled.
TEST(DecodeOutputConverter, WeavesTwoJpegImagesOfFieldsIntoAFrame) {
    for (const char* const name : {"jpeg_422.mjpeg", "jpeg_420.mjpeg"}) {
        const sim::Clip film = sim::OpenClip(name);
        const sim::Clip::Picture &first = film.pictures.front(), &last = film.pictures.back();
        const std::array fields{sim::DecodeJpeg(first.buffers[kImage].data),
                                sim::DecodeJpeg(last.buffers[kImage].data)};
        for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip143}) {
            for (const uint32_t format : {sim::kYuy2, sim::kNv12}) {
                SCOPED_TRACE(testing::Message() << name << " to " << format << " on " << chip.family);
                sim::Testbed bed({.chip = chip});
                sim::Dx9Device& device = bed.OpenDx9();
                sim::VideoStream stream = film.stream;
                stream.format = format;
                sim::VideoDecoder decoder(device, stream, first.width, 2 * first.height);
                const sim::SurfaceHandle target = device.CreateSurface({.width = first.width,
                                                                        .height = 2 * first.height,
                                                                        .format = format,
                                                                        .use = sim::Use::DecodeTarget});
                for (const size_t field : {0, 1}) {
                    sim::PictureBuffers buffers = (field == 0 ? first : last).buffers;
                    buffers[kParameters].data[offsetof(HostMjpegParameters, structure)] = std::byte(
                        field == 0 ? HostMjpegParameters::kTopField : HostMjpegParameters::kBottomField);
                    bed.faults.Fail(sim::Callback::AcquireCommandBuffer);
                    EXPECT_NE(decoder.Decode(target, buffers), 0u);
                    ASSERT_EQ(decoder.Decode(target, buffers), 0u);
                }
                // Even lines must be those of the first image, and odd lines those of the second.
                const sim::SurfaceView view = device.View(target);
                for (uint32_t y = 0; y < 2 * first.height; ++y) {
                    const auto& luma = fields[y % 2].planes[0];
                    const auto line = luma.begin() + ptrdiff_t{y / 2} * first.width;
                    const std::vector<int> row = ReadRow(view, y)[0];
                    ASSERT_TRUE(std::equal(row.begin(), row.end(), line)) << y;
                }
            }
        }
    }
}

}  // namespace
}  // namespace mmd::decode_output_converter_test
