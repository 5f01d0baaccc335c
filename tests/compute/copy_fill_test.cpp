/*
 * Runs copies and fills of images and buffers on simulated GPUs, and compares the results byte by
 * byte with what the CPU works out. The usual path is to fill a source with noise, compute the
 * expected bytes, enqueue the command, finish the queue and read the surface back without its
 * padding. For fills and partial copies, the expected bytes start from the old contents of the
 * target, so a command that writes outside of its region fails the test as well. Invalid ranges
 * and sizes are checked through the status of the call itself.
 */
#include "compute/copy_fill.h"

#include "compute/compute_bed.h"
#include "compute/create_object.h"
#include "compute/host_access.h"
#include "compute/sharing.h"
#include "frontend/d3d11/dxx_device.h"

namespace mmd::compute::copy_fill_test {
namespace {

/// Shows an NV12 surface to kernels, as an image of two planes.
Ref<MemObject> WrapNv12(Context& context, VideoSurface& surface) {
    auto image = Ref<MemObject>::Adopt(new MemObject(context, surface));
    EXPECT_EQ(image->AttachSurfacePlanes(), CallStatus::Success);
    constexpr ChannelOrder kOrders[] = {ChannelOrder::R, ChannelOrder::RG};
    for (ImagePlane& plane : image->Planes()) {
        // Plane 0 holds one byte of brightness per pixel, and plane 1 pairs of color bytes at half
        // the width and height. So 200 x 100 pixels give 200 x 100 elements of R and 100 x 50 of
        // RG.
        plane.desc = DescribePlane(*plane.plane, plane.plane->width, plane.plane->height);
        plane.format = {kOrders[plane.planeIndex], ChannelType::UnormInt8};
    }
    // The image as a whole takes the size of plane 0, so the region of a copy is given in pixels.
    image->desc = image->Planes()[0].desc;
    image->format = {ChannelOrder::Nv12, ChannelType::UnormInt8};
    return image;
}

TEST(CopyImage, CopiesBothPlanesOfNv12OnEachGpuWithBuiltInKernels) {
    // The families are in order, so those with built-in kernels are the first kChipsWithBuiltIns
    // entries. From there on the call itself fails, and nothing is left to finish or compare.
    for (size_t i = 0; i < std::size(sim::kChipOfEachFamily); ++i) {
        SCOPED_TRACE(i);
        ComputeBed bed({.chip = sim::kChipOfEachFamily[i]});
        const OwnedSurface source = bed.Make(200, 100, SurfaceFormat::NV12);
        const OwnedSurface target = bed.Make(200, 100, SurfaceFormat::NV12);
        bed.FillWithNoise(*source);
        constexpr std::array<uint64_t, 3> kOrigin{}, kAll{200, 100, 1};
        const auto from = WrapNv12(bed.context, *source), to = WrapNv12(bed.context, *target);
        const CallStatus status = EnqueueCopyImage(&bed.queue, from.Get(), to.Get(), kOrigin.data(),
                                                   kOrigin.data(), kAll.data(), {});
        if (i >= kChipsWithBuiltIns) {
            EXPECT_EQ(status, CallStatus::OutOfResources);
            continue;
        }
        ASSERT_EQ(status, CallStatus::Success);
        EXPECT_EQ(bed.queue.Finish(), CallStatus::Success);
        EXPECT_EQ(bed.Read(*source, 0), bed.Read(*target, 0));
        EXPECT_EQ(bed.Read(*source, 1), bed.Read(*target, 1));
    }
}

/// Tests all formats of images that an application may create.
TEST(CopyImage, CopiesImagesOfEachFormat) {
    ComputeBed bed;
    for (const SupportedFormat& supported : SupportedFormats()) {
        SCOPED_TRACE(static_cast<uint32_t>(supported.format.order));
        SCOPED_TRACE(static_cast<uint32_t>(supported.format.type));
        const auto make = [&] {
            const ImageDesc desc{.width = 64, .height = 16};
            return CreateImage(&bed.context, {}, &supported.format, &desc).object;
        };
        const auto from = make(), to = make();
        ASSERT_TRUE(from && to);
        // Noise can form NaNs in formats of floats. Equal bytes at the end therefore need a copy
        // that moves the raw bits and doesn't convert the numbers.
        ComputeBed::FillWithNoise(from->Surface());
        // Widths count elements, and one of YUY2 has two pixels: there it is 32.
        const std::array<uint64_t, 3> origin{}, all{from->desc.width, 16, 1};
        ASSERT_EQ(
            EnqueueCopyImage(&bed.queue, from.Get(), to.Get(), origin.data(), origin.data(), all.data(), {}),
            CallStatus::Success);
        // Reading a surface waits until the GPU has written it.
        EXPECT_EQ(ComputeBed::Read(to->Surface()), ComputeBed::Read(from->Surface()));
    }
}

/// After the event, the application may use the planes in another queue.
TEST(CopyImage, EventCompletesAfterBothPlanesAreCopied) {
    ComputeBed bed;
    const OwnedSurface source = bed.Make(64, 32, SurfaceFormat::NV12),
                       target = bed.Make(64, 32, SurfaceFormat::NV12);
    bed.FillWithNoise(*source);
    constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
    const auto from = WrapNv12(bed.context, *source), to = WrapNv12(bed.context, *target);
    // A queue without properties doesn't submit commands by itself, and nothing here flushes it.
    // Waiting for the event has to be enough to get both planes copied.
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    Event* copied = nullptr;
    ASSERT_EQ(EnqueueCopyImage(deferred.Get(), from.Get(), to.Get(), kOrigin.data(), kOrigin.data(),
                               kAll.data(), {.eventOut = &copied}),
              CallStatus::Success);
    EXPECT_TRUE(copied->Wait());
    for (const size_t plane : {0, 1}) EXPECT_EQ(bed.Read(*source, plane), bed.Read(*target, plane)) << plane;
    // The event came with a reference that belongs to the caller.
    copied->Release();
}

struct FillCase {
    ImageFormat format;             // of the image
    SurfaceFormat surface;          // in whose memory the image is
    std::array<uint32_t, 4> color;  // red, green, blue, alpha, as integers or floats
    std::vector<uint8_t> element;   // expected bytes of each element
};

constexpr uint32_t kHalf = 0x3F000000, kWhole = 0x3F800000;  // 0.5 and 1 as floats

TEST(FillImage, ConvertsTheColorToTheFormatOfTheImage) {
    using Order = ChannelOrder;
    using Type = ChannelType;
    // In normalized formats 1 becomes 255, and 0.5 becomes 127.5, rounded to 128. As half floats
    // they are 0x3C00 and 0x3800, stored with the low byte first. The surface's own format only
    // supplies elements of the right size: 4 bytes for ARGB8888, 1 for X8 and 8 for R16G16B16A16F.
    const FillCase kCases[] = {
        {{Order::RGBA, Type::UnsignedInt8}, SurfaceFormat::ARGB8888, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {{Order::BGRA, Type::UnsignedInt8}, SurfaceFormat::ARGB8888, {1, 2, 3, 4}, {3, 2, 1, 4}},
        // Orders with fewer channels drop the others. Numbers begin with the lowest byte.
        {{Order::RG, Type::SignedInt16}, SurfaceFormat::ARGB8888, {0xFFFF, 2, 3, 4}, {255, 255, 2, 0}},
        {{Order::R, Type::UnsignedInt32},
         SurfaceFormat::ARGB8888,
         {0x89ABCDEF, 0, 0, 0},
         {0xEF, 0xCD, 0xAB, 0x89}},
        {{Order::ARGB, Type::UnormInt8}, SurfaceFormat::ARGB8888, {kWhole, 0, kHalf, 0}, {0, 255, 0, 128}},
        {{Order::R, Type::Float}, SurfaceFormat::ARGB8888, {kHalf, 0, 0, 0}, {0, 0, 0, 0x3F}},
        {{Order::Intensity, Type::UnormInt8}, SurfaceFormat::X8, {kWhole, 0, 0, kHalf}, {255}},
        {{Order::Luminance, Type::UnormInt8}, SurfaceFormat::X8, {kWhole, 0, kHalf, 0}, {255}},  // red counts
        {{Order::RGBA, Type::HalfFloat},
         SurfaceFormat::R16G16B16A16F,
         {kWhole, kHalf, 0, kWhole},
         {0, 0x3C, 0, 0x38, 0, 0, 0, 0x3C}},
    };
    ComputeBed bed;
    for (const FillCase& c : kCases) {
        SCOPED_TRACE(static_cast<uint32_t>(c.format.order));
        SCOPED_TRACE(static_cast<uint32_t>(c.format.type));
        const OwnedSurface surface = bed.Make(64, 32, c.surface);
        bed.FillWithNoise(*surface);
        // Read before the fill, so the noise around the region has to survive.
        std::vector<std::byte> expected = bed.Read(*surface);
        const auto image = ShowPlaneAsImage(bed.context, *surface, /*plane=*/0, c.format);
        // The region covers columns 3 to 12 and rows 5 to 13. With 4 bytes per element, its first
        // byte is 4 * (64 * 5 + 3) = 1292.
        constexpr std::array<uint64_t, 3> kOrigin{3, 5, 0}, kRegion{10, 9, 1};
        ASSERT_EQ(EnqueueFillImage(*image, &bed.queue, c.color.data(), kOrigin.data(), kRegion.data(), {}),
                  CallStatus::Success);
        ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
        // Only the region changes.
        const size_t bytes = c.element.size();
        for (size_t y = 5; y < 14; ++y)
            for (size_t x = 3; x < 13; ++x)
                std::memcpy(&expected[bytes * (64 * y + x)], c.element.data(), bytes);
        EXPECT_EQ(bed.Read(*surface), expected);
    }
}

/// Two buffers of 4,096 bytes. The source contains noise, and the target zeros.
struct Buffers : ComputeBed {
    // Member initializers run before this body, so both surfaces and their buffers exist when the
    // source is filled.
    Buffers() {
        FillWithNoise(*source);
        noise = Read(*source);
    }

    /// Expects that the command was enqueued, runs it, and returns the contents of the target.
    std::vector<std::byte> Run(CallStatus status) {
        // The command was enqueued while the argument was evaluated, so it only has to finish
        // before the target is read.
        EXPECT_EQ(status, CallStatus::Success);
        EXPECT_EQ(queue.Finish(), CallStatus::Success);
        return Read(*target);
    }

    // The tests use an offset in the buffer as an index into the bytes from Read, which leaves out
    // padding. That works only while the rows of 1,024 bytes follow each other without gaps.
    OwnedSurface source = Make(1024, 4, SurfaceFormat::X8), target = Make(1024, 4, SurfaceFormat::X8);
    Ref<MemObject> from = ShowPlaneAsBuffer(context, *source, /*plane=*/0),
                   to = ShowPlaneAsBuffer(context, *target, /*plane=*/0);
    std::vector<std::byte> noise;  // contents of the source
};

TEST(FillBuffer, RepeatsThePatternAndRefusesInvalidRanges) {
    Buffers bed;
    constexpr std::array<uint8_t, 16> kPattern{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
    struct Case {
        uint64_t pattern, offset, size;  // in bytes; the pattern's size comes first
    };
    // The target isn't cleared between cases, so each one starts from what the last one left. The
    // second case fills bytes 2 to 13 with 1, 2, 1, 2 and so on, so it neither begins nor ends at
    // a multiple of four.
    for (const Case& c :
         {Case{2, 4, 12}, Case{2, 2, 12}, Case{1, 3, 5}, Case{4, 8, 200}, Case{16, 16, 160}}) {
        std::vector<std::byte> expected = bed.Read(*bed.target);
        for (uint64_t i = 0; i < c.size; ++i) expected[c.offset + i] = std::byte(kPattern[i % c.pattern]);
        EXPECT_EQ(
            bed.Run(EnqueueFillBuffer(*bed.to, &bed.queue, kPattern.data(), c.pattern, c.offset, c.size, {})),
            expected)
            << c.pattern << " bytes at " << c.offset;
    }
    // Patterns of a wrong size, unaligned ranges, and ranges that end outside of the buffer.
    const uint64_t end = bed.to->byteSize;
    // The pattern of 256 bytes is longer than kPattern, so its size has to be refused before the
    // data is read. In the last case, the offset 2^64 - 4 plus 8 wraps to 4, which a check of the
    // sum alone would accept.
    for (const Case& c : {Case{3, 0, 12}, Case{256, 0, 256}, Case{4, 2, 4}, Case{4, 0, end + 4},
                          Case{4, end, 4}, Case{4, ~uint64_t{3}, 8}})
        EXPECT_EQ(EnqueueFillBuffer(*bed.to, &bed.queue, kPattern.data(), c.pattern, c.offset, c.size, {}),
                  CallStatus::InvalidValue)
            << c.pattern << " bytes at " << c.offset;
}

TEST(CopyBuffer, CopiesRangesAndRectanglesAndRefusesInvalidOnes) {
    Buffers bed;
    std::vector<std::byte> expected(bed.noise.size());
    std::copy_n(&bed.noise[100], 200, &expected[8]);
    EXPECT_EQ(bed.Run(EnqueueCopyBuffer(&bed.queue, bed.from.Get(), bed.to.Get(), /*sourceOffset=*/100,
                                        /*targetOffset=*/8, /*size=*/200, {})),
              expected);

    // A rectangle of three rows with 16 bytes. Rows are 64 bytes apart in the source, and 128 in the target.
    // Origins are byte 4 of row 1, and byte 8 of row 2.
    constexpr std::array<uint64_t, 3> kFrom{4, 1, 0}, kTo{8, 2, 0}, kRegion{16, 3, 1};
    const BufferRect from{.buffer = bed.from.Get(), .origin = kFrom.data(), .rowPitch = 64, .slicePitch = 0},
        to{.buffer = bed.to.Get(), .origin = kTo.data(), .rowPitch = 128, .slicePitch = 0};
    // Source rows begin at bytes 68, 132 and 196, and target rows at 264, 392 and 520. The bytes
    // from the first copy end at 207, so they stay in the expected result.
    for (size_t y = 0; y < 3; ++y)
        std::copy_n(&bed.noise[64 * (1 + y) + 4], 16, &expected[128 * (2 + y) + 8]);
    EXPECT_EQ(bed.Run(EnqueueCopyBufferRect(&bed.queue, from, to, kRegion.data(), {})), expected);

    // Sizes that aren't multiples of four, ranges outside of the buffer, and an overlap are refused. Ranges
    // that only touch count as an overlap.
    const auto copy = [&](MemObject* target, uint64_t source, uint64_t place, uint64_t size) {
        return EnqueueCopyBuffer(&bed.queue, bed.from.Get(), target, source, place, size, {});
    };
    const uint64_t end = bed.from->byteSize;
    EXPECT_EQ(copy(bed.to.Get(), 0, 0, 6), CallStatus::InvalidValue);
    EXPECT_EQ(copy(bed.to.Get(), ~uint64_t{3}, 0, 8), CallStatus::InvalidValue) << "the end wraps";
    EXPECT_EQ(copy(bed.to.Get(), end - 4, 0, 8), CallStatus::InvalidValue);
    EXPECT_EQ(copy(bed.from.Get(), 0, 8, 8), CallStatus::MemCopyOverlap);
    EXPECT_EQ(copy(nullptr, 0, 8, 8), CallStatus::InvalidMemObject);
    // The origin in bytes is (2^58 - 1) * 64 = 2^64 - 64. The next row would begin at 2^64 and
    // wrap to 0, so the range has to be checked in a way that notices the overflow.
    constexpr std::array<uint64_t, 3> kFar{0, ~uint64_t{0} / 64, 0};  // the row begins just below byte 2^64
    EXPECT_EQ(EnqueueCopyBufferRect(&bed.queue, {bed.from.Get(), kFar.data(), 64, 0}, to, kRegion.data(), {}),
              CallStatus::InvalidValue);
}

TEST(CopyImage, CopiesARegionToABufferAndBack) {
    Buffers bed;
    constexpr ImageFormat kRgba{ChannelOrder::RGBA, ChannelType::UnormInt8};
    constexpr std::array<uint64_t, 3> kOrigin{2, 3, 0}, kRegion{5, 4, 1};  // four rows of 20 bytes
    // The seed differs from that of the buffer's noise, so bytes that weren't copied don't look
    // right by accident.
    const OwnedSurface picture = bed.Make(64, 32, SurfaceFormat::ARGB8888);
    bed.FillWithNoise(*picture, /*seed=*/5);
    std::vector<std::byte> pixels = bed.Read(*picture);
    const auto image = ShowPlaneAsImage(bed.context, *picture, /*plane=*/0, kRgba);

    std::vector<std::byte> expected(bed.noise.size());
    // The first pixel is at byte 4 * (64 * 3 + 2) = 776 of the picture. In the buffer the rows are
    // packed, so the four of them fill bytes 12 to 91.
    for (size_t y = 0; y < 4; ++y) std::copy_n(&pixels[4 * (64 * (3 + y) + 2)], 20, &expected[12 + 20 * y]);
    EXPECT_EQ(bed.Run(EnqueueCopyImageToBuffer(&bed.queue, image.Get(), bed.to.Get(), kOrigin.data(),
                                               kRegion.data(), /*offset=*/12, {})),
              expected)
        << "the rows must follow each other, and the bytes after them mustn't change";

    for (size_t y = 0; y < 4; ++y) std::copy_n(&bed.noise[8 + 20 * y], 20, &pixels[4 * (64 * (3 + y) + 2)]);
    // Run serves to check the status and finish the queue. Its result is the target buffer, which
    // this copy doesn't touch.
    bed.Run(EnqueueCopyBufferToImage(&bed.queue, bed.from.Get(), image.Get(), /*offset=*/8, kOrigin.data(),
                                     kRegion.data(), {}));
    EXPECT_EQ(bed.Read(*picture), pixels);
}

TEST(FillBuffer, FillsTheLastByteOfBuffersOfOddSize) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        SCOPED_TRACE(chip.family);
        ComputeBed bed({.chip = chip});
        constexpr std::array kPattern{std::byte{5}};
        // 13 bytes are three dwords and one byte more, the one that a fill in whole dwords would
        // miss. `filled` starts as zeros, so its fives must come from the buffer.
        std::array<std::byte, 13> filled{}, expected;
        expected.fill(kPattern[0]);
        const auto buffer = CreateBuffer(&bed.context, {}, filled.size()).object;
        ASSERT_TRUE(buffer);
        EXPECT_EQ(EnqueueFillBuffer(*buffer, &bed.queue, kPattern.data(), /*patternSize=*/1, /*offset=*/0,
                                    filled.size(), {}),
                  CallStatus::Success);
        EXPECT_EQ(bed.queue.Finish(), CallStatus::Success);
        EXPECT_TRUE(TransferBuffer(*buffer, {.host = {.destination = filled.data()}, .size = filled.size()}));
        EXPECT_EQ(filled, expected);
    }
}

TEST(CopyImage, CopiesYuy2ToASurfaceOfTheHost) {
    ComputeBed bed;
    constexpr ImageFormat kFormat{ChannelOrder::Yuy2, ChannelType::UnormInt8};
    constexpr ImageDesc kShape{.width = 64, .height = 16};
    const auto own = CreateImage(&bed.context, {}, &kFormat, &kShape).object;
    const OwnedSurface surface = bed.Make(64, 16, SurfaceFormat::YUY2);
    // The second image uses the memory of `surface`, so the copy must show up when that surface is
    // read directly.
    const auto shared = CreateMemFromD3D11Resource(&bed.context, surface.get(), /*resource=*/1).object;
    ASSERT_TRUE(own && shared);
    ComputeBed::FillWithNoise(own->Surface());
    const std::array<uint64_t, 3> origin{}, all{own->desc.width, 16, 1};
    EXPECT_EQ(
        EnqueueCopyImage(&bed.queue, own.Get(), shared.Get(), origin.data(), origin.data(), all.data(), {}),
        CallStatus::Success);
    EXPECT_EQ(bed.queue.Finish(), CallStatus::Success);
    EXPECT_EQ(ComputeBed::Read(*surface), ComputeBed::Read(own->Surface()));
}

/// Tests all formats of images that an application may create, in three widths up to the largest.
TEST(ComputeImages, CanBeFilledUpToTheRightEdgeInEachFormatAndWidth) {
    // Fills the last five columns of each plane with black, except for the first row, and expects that
    // nothing else changes.
    const auto blackenCorner = [](KernelLibrary& library, const SupportedFormat& format, uint32_t width) {
        const ImageDesc shape{.width = width, .height = 4};
        const auto image = CreateImage(library.GetContext(), {}, &format.format, &shape).object;
        // A failed ASSERT leaves only this lambda, so the remaining formats and widths still run.
        ASSERT_TRUE(image);
        ComputeBed::FillWithNoise(image->Surface());
        for (uint32_t i = 0; i < image->Planes().size(); ++i) {
            // Each plane is filled through an image of its own, whose size counts that plane's
            // elements.
            const auto plane = CreatePlaneImage(nullptr, image.Get(), i).object;
            const uint64_t columns = plane->desc.width, rows = plane->desc.height;
            std::vector<std::byte> expected = ComputeBed::Read(image->Surface(), i);
            const std::array<uint64_t, 3> origin{columns - 5, 1, 0}, region{5, rows - 1, 1};
            // Zero has the same bits as an integer and as a float, so this color suits each
            // channel type.
            constexpr std::array<uint32_t, 4> kBlack{};
            ASSERT_EQ(EnqueueFillImage(*plane, library.GetCommandQueue(), kBlack.data(), origin.data(),
                                       region.data(), {}),
                      CallStatus::Success);
            EXPECT_EQ(library.GetCommandQueue()->Finish(), CallStatus::Success);
            // Read returns rows without padding, so the quotient is exact: 64 x 4 elements in
            // 1,024 bytes have 4 bytes each.
            const size_t element = expected.size() / (columns * rows);
            // Three ten-bit channels leave the highest two bits of each dword unchanged. Rows are counted
            // from 1 here, and the first one stays as it was.
            const bool hasRest = format.format.type == ChannelType::UnormInt101010;
            // With 64 columns of 4 bytes, y = 2 covers bytes 492 to 511, the last five elements of
            // the second row. The mask clears a byte, or with ten-bit channels keeps the top two
            // bits of every fourth byte, which is the highest of a dword in memory.
            for (size_t y = 2; y <= rows; ++y)
                for (size_t at = (y * columns - 5) * element; at < y * columns * element; ++at)
                    expected[at] &= std::byte(hasRest && at % 4 == 3 ? 0xC0 : 0);
            EXPECT_EQ(ComputeBed::Read(image->Surface(), i), expected) << "plane " << i;
        }
    };
    for (size_t chip = 0; chip < kChipsWithBuiltIns; ++chip) {
        sim::Testbed bed({.chip = sim::kChipOfEachFamily[chip]});
        for (KernelLibrary* const library : {bed.OpenDx9().Library()->Get<KernelLibrary>().operator->(),
                                             bed.OpenDx11().Library()->Get<KernelLibrary>().operator->()})
            for (const SupportedFormat& format : SupportedFormats())
                for (const uint32_t width : {64u, 8256u, 16384u}) {  // the last one is the largest
                    SCOPED_TRACE(testing::Message()
                                 << "GPU " << chip << std::hex << ", order " << uint32_t(format.format.order)
                                 << ", type " << uint32_t(format.format.type) << std::dec << ", " << width
                                 << " wide");
                    blackenCorner(*library, format, width);
                }
    }
}

/// Older GPUs support smaller images.
TEST(ComputeImages, AreRefusedIfLargerThanTheGpuSupports) {
    constexpr ImageFormat kFloats{ChannelOrder::RGBA, ChannelType::Float},
        kBytes{ChannelOrder::R, ChannelType::UnormInt8};
    // As bytes, each element of an image is 16 elements: 32,768 instead of 2,048. Up to family 142, GPUs
    // support 16,384.
    constexpr ImageDesc kShape{.width = 2048, .height = 2};
    for (const auto& [chip, status] : {std::pair(sim::kChip110, CallStatus::InvalidImageSize),
                                       {sim::kChip142, CallStatus::InvalidImageSize},
                                       {sim::kChip143, CallStatus::Success}}) {
        SCOPED_TRACE(chip.family);
        ComputeBed bed({.chip = chip});
        // This image fits on all three GPUs; only its form as bytes can be too wide.
        const auto image = CreateImage(&bed.context, {}, &kFloats, &kShape).object;
        ASSERT_TRUE(image);
        EXPECT_EQ(CreateFormatView(&bed.context, image.Get(), &kBytes).status, status);
        // The view is tried first, while the image still has its format of floats. Changing the
        // format afterwards affects the image itself and has to obey the same limit.
        EXPECT_EQ(ChangeFormat(image.Get(), &kBytes), status);
        // One element more than 16,384, in each direction in turn.
        for (const auto& [width, height] : {std::pair{16385u, 1u}, {1u, 16385u}}) {
            const ImageDesc shape{.width = width, .height = height};
            EXPECT_EQ(CreateImage(&bed.context, {}, &kBytes, &shape).status, status) << width;
        }
    }
}

}  // namespace
}  // namespace mmd::compute::copy_fill_test
