/*
 * Runs seeded sequences of random queue commands on simulated GPUs of four chips, through both a
 * Direct3D 9 and a Direct3D 11 device. Each command changes an object through the library, and the
 * same change is made to a byte vector that mirrors the object. The constructor writes noise to
 * the whole of each object first, so the two sides agree before the first random step. After that,
 * a step chooses a command and its objects, and a periodic check reads the objects back and
 * compares every byte. Mirrors keep what earlier commands left behind, so a wrong result shows up
 * at the next check unless a later command overwrites it. Choices come from one generator, so a
 * failure can be repeated by its seed.
 */
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <span>
#include <vector>

#include "mmd/compute_records.h"
#include "simulator/host/testbed.h"
#include "support/compute_application.h"

// Random commands of a queue for buffers and images, compared with simple loops that do the same in system
// memory.

namespace mmd::random_steps_test {
namespace {

using Status = ComputeStatus;
using Place = std::array<uint64_t, 3>;

/// A buffer, or a linear image, and its expected contents. Buffers have a single row.
struct Mirrored {
    ComputeHandle object = nullptr;
    uint64_t width = 0, height = 1, element = 1;  // in elements; and the bytes of an element
    std::vector<uint8_t> bytes{};

    // Works because images get at least two rows. An image with a height of 1 would be read,
    // written and released as if it were a buffer.
    bool IsBuffer() const { return height == 1; }
    // The rows of the mirror have no gaps. In an image 8 elements wide with 4 bytes each, At(3, 2)
    // is byte (2 * 8 + 3) * 4 = 76. For buffers, y is 0 and x is the byte offset.
    uint8_t* At(uint64_t x, uint64_t y) { return &bytes[(y * width + x) * element]; }
};

/// A part of an image.
struct Part {
    // In elements, not bytes. The third numbers stay 0 and 1, since the images have no depth.
    Place origin{}, region{0, 0, 1};
};

/// Rows that are copied from one address to another. All numbers are in bytes, except for the count.
struct Rows {
    uint8_t* from;
    uint64_t fromPitch;
    uint8_t* to;
    uint64_t toPitch, bytes, count;
};
/// Copies the rows, which may overlap.
void CopyRows(const Rows& rows) {
    // All rows are gathered before the first one is written. Otherwise, a target row could
    // overwrite a source row that is still to be read.
    std::vector<uint8_t> moved;
    for (uint64_t y = 0; y < rows.count; ++y)
        moved.insert(moved.end(), rows.from + y * rows.fromPitch,
                     rows.from + y * rows.fromPitch + rows.bytes);
    // Bytes between the end of a row and the start of the next one keep their values in the
    // target.
    for (uint64_t y = 0; y < rows.count; ++y)
        std::copy_n(&moved[y * rows.bytes], rows.bytes, rows.to + y * rows.toPitch);
}

/// A queue with two buffers and two images, which gets random commands.
class RandomCommands {
public:
    template <typename Device>
    RandomCommands(Device& device, uint32_t seed)
        : random_(seed), app_(device), context_(app_.MakeContext()) {
        Status status{};
        // About half of the seeds get an immediate queue, and the others one without this
        // property, so both ways of submitting commands are tested.
        queue_ = app_.Run(ComputeCreateQueue{.context = context_,
                                             .properties = RandomUpTo(1) * ComputeCreateQueue::kImmediate,
                                             .status = &status})
                     .queue;
        for (Mirrored& buffer : buffers_) {
            // From 256 to 2256 bytes. CopyRect relies on the minimum, and the multiple of four
            // lets copies in steps of four bytes reach the very end.
            buffer = {.width = 256 + 4 * RandomUpTo(500)};  // bytes
            buffer.object =
                app_.Run(ComputeCreateBuffer{.context = context_, .size = buffer.width, .status = &status})
                    .buffer;
        }
        using Order = ComputeChannelOrder;
        using Type = ComputeChannelType;
        constexpr std::array<ComputeImageFormat, 4> kFormats{{{Order::R, Type::UnsignedInt8},
                                                              {Order::RGBA, Type::UnsignedInt8},
                                                              {Order::RG, Type::UnsignedInt16},
                                                              {Order::RGBA, Type::UnsignedInt32}}};
        constexpr std::array kElements{1, 4, 4, 16};            // bytes of an element in each format
        const size_t format = RandomUpTo(kFormats.size() - 1);  // of both images, which can be copied then
        // Dividing the bytes of an element by this gives the number of channels: 1, 4, 2 and 4 for
        // the formats above.
        channelBytes_ = std::array{1, 1, 2, 4}[format];
        for (Mirrored& image : images_) {
            // The width is 4 to 64 in steps of four, because CopyBetween divides it into steps of
            // four elements. The height starts at 2, so that IsBuffer tells images from buffers.
            image = {.width = 4 + 4 * RandomUpTo(15),
                     .height = 2 + RandomUpTo(30),
                     .element = uint64_t(kElements[format])};
            const ComputeImageShape shape{.width = image.width, .height = image.height};
            image.object =
                app_
                    .Run(ComputeCreateImage{
                        .context = context_, .format = &kFormats[format], .shape = &shape, .status = &status})
                    .image;
        }
        EXPECT_EQ(status, Status::Success);
        // The contents of new objects aren't known, so each is overwritten completely. This needs
        // the vector in its final size, as the write also copies the noise into it.
        for (Mirrored* const mirrored : All()) {
            mirrored->bytes.resize(mirrored->width * mirrored->height * mirrored->element);
            const Part all{.region = {mirrored->width, mirrored->height, 1}};
            mirrored->IsBuffer() ? WriteBuffer(*mirrored, 0, mirrored->width) : WriteImage(*mirrored, all);
        }
    }
    ~RandomCommands() {
        // The objects and the queue were created from the context, so it goes last. The
        // application object is a member, and therefore still exists while this body runs.
        for (Mirrored* const mirrored : All()) Release(ComputeUse::kReleaseMemory, mirrored->object);
        Release(ComputeUse::kReleaseQueue, queue_);
        Release(ComputeUse::kReleaseContext, context_);
    }

    /// Runs a random command, and does the same to the expected contents. Offsets and sizes of copies between
    /// buffers, or between buffers and images, are multiples of four bytes, as the library refuses others.
    void Step() {
        // These four numbers are drawn in every step, even if the command needs fewer. Drawing
        // another one anywhere changes all later choices of a seed. Both buffers, or both images,
        // can be the same object, which the copies handle themselves.
        Mirrored &from = buffers_[RandomUpTo(1)], &to = buffers_[RandomUpTo(1)],
                 &picture = images_[RandomUpTo(1)], &other = images_[RandomUpTo(1)];
        // Ten equally likely cases. Mapping a buffer and mapping an image share the last one, so
        // each of them has half the chance of the others.
        switch (RandomUpTo(9)) {
            case 0: {
                // The offset is at most the last byte, so at least one byte remains. With offset
                // 255 in a buffer of 256 bytes, the size is 1 + RandomUpTo(0) = 1.
                const uint64_t offset = RandomUpTo(to.width - 1);
                return WriteBuffer(to, offset, 1 + RandomUpTo(to.width - offset - 1));
            }
            case 1: return WriteImage(picture, PartOf(picture));
            case 2: return FillBuffer(to);
            case 3: return FillImage(picture);
            case 4: return CopyBuffer(from, to);
            case 5: return CopyRect(from, to);
            case 6: return CopyImage(picture, other);
            case 7: return CopyBetween(picture, to, true);
            case 8: return CopyBetween(picture, from, false);
            default: return RandomUpTo(1) == 0 ? MapBuffer(to) : MapImage(picture);
        }
    }
    /// Fails the test if a buffer or an image doesn't have the expected contents.
    void Check() {
        for (Mirrored* const mirrored : All()) {
            // Starts as zeros, so a read that succeeds without delivering data is noticed as soon
            // as the expected bytes aren't all zero.
            std::vector<uint8_t> seen(mirrored->bytes.size());
            if (mirrored->IsBuffer()) {
                Expect(app_.Run(ComputeReadBuffer{
                    .queue = queue_, .buffer = mirrored->object, .size = seen.size(), .data = seen.data()}));
            } else {
                // No row pitch is passed, and the comparison below expects rows that follow each
                // other without gaps, as in the mirror.
                const Place start{}, all{mirrored->width, mirrored->height, 1};
                Expect(app_.Run(ComputeReadImage{.queue = queue_,
                                                 .image = mirrored->object,
                                                 .origin = start.data(),
                                                 .region = all.data(),
                                                 .data = seen.data()}));
            }
            // Leaves only this method. The loop that runs the steps ends because it asks for
            // failures itself.
            ASSERT_TRUE(seen == mirrored->bytes) << (mirrored->IsBuffer() ? "a buffer" : "an image");
        }
    }

private:
    /// A random number from 0 to `to`.
    uint64_t RandomUpTo(uint64_t to) { return std::uniform_int_distribution<uint64_t>(0, to)(random_); }
    // The pointers lead into this object, so they are valid only as long as it stays in its place.
    std::array<Mirrored*, 4> All() { return {&buffers_[0], &buffers_[1], &images_[0], &images_[1]}; }
    /// Fails the test if the command has another status.
    template <typename Record>
    static void Expect(const Record& done, Status wanted = Status::Success) {
        EXPECT_EQ(done.status, wanted) << std::hex << done.kCommand;
    }
    void Release(uint32_t command, ComputeHandle object) { EXPECT_EQ(app_.Call(command, object), 0); }
    std::vector<uint8_t> Noise(uint64_t bytes) {
        std::vector<uint8_t> noise(bytes);
        // Each byte takes a whole number from the generator, so the size of the noise also affects
        // what the seed chooses later.
        for (uint8_t& byte : noise) byte = uint8_t(random_() >> 8);
        return noise;
    }
    /// A random part of an image, whose left edge and width are multiples of `step` elements.
    Part PartOf(const Mirrored& image, uint64_t step = 1) {
        // The width must be at least `step`, or the subtraction wraps around. For a width of 12
        // and a step of 4, the left edge is 0, 4 or 8. From 4, (12 - 4) / 4 - 1 = 1, so the part
        // is 4 or 8 wide. The origin has to be chosen first, as it limits the region.
        Part part{.origin = {step * RandomUpTo(image.width / step - 1), RandomUpTo(image.height - 1), 0}};
        part.region[0] = step * (1 + RandomUpTo((image.width - part.origin[0]) / step - 1));
        part.region[1] = 1 + RandomUpTo(image.height - part.origin[1] - 1);
        return part;
    }

    void WriteBuffer(Mirrored& buffer, uint64_t offset, uint64_t size) {
        const std::vector<uint8_t> noise = Noise(size);
        Expect(app_.Run(ComputeWriteBuffer{
            .queue = queue_, .buffer = buffer.object, .offset = offset, .size = size, .data = noise.data()}));
        std::ranges::copy(noise, buffer.At(offset, 0));
    }
    void WriteImage(Mirrored& image, const Part& part) {
        // The rows in the application's memory may have a gap between them.
        const uint64_t row = part.region[0] * image.element, pitch = row + image.element * RandomUpTo(3);
        // The gaps contain noise as well, so a library that took them for pixels would produce a
        // difference.
        std::vector<uint8_t> noise = Noise(pitch * part.region[1]);
        Expect(app_.Run(ComputeWriteImage{.queue = queue_,
                                          .image = image.object,
                                          .origin = part.origin.data(),
                                          .region = part.region.data(),
                                          .rowPitch = pitch,
                                          .data = noise.data()}));
        CopyRows({noise.data(), pitch, image.At(part.origin[0], part.origin[1]), image.width * image.element,
                  row, part.region[1]});
    }
    void FillBuffer(Mirrored& buffer) {
        // Patterns have 1 to 128 bytes, and offset and size are multiples of that.
        const uint64_t size = uint64_t{1} << RandomUpTo(7);
        // Both count in whole patterns. For 260 bytes and a pattern of 128, the offset is 0 or
        // 128, and from 128 only one pattern fits: 132 / 128 - 1 = 0. The minimum size of buffers
        // leaves room for at least two of the largest patterns.
        const uint64_t offset = size * RandomUpTo(buffer.width / size - 1),
                       bytes = size * (1 + RandomUpTo((buffer.width - offset) / size - 1));
        const std::vector<uint8_t> pattern = Noise(size);
        Expect(app_.Run(ComputeFillBuffer{.queue = queue_,
                                          .buffer = buffer.object,
                                          .pattern = pattern.data(),
                                          .patternSize = size,
                                          .offset = offset,
                                          .size = bytes}));
        // The pattern starts anew at the offset, whatever its position in the buffer.
        for (uint64_t i = 0; i < bytes; ++i) *buffer.At(offset + i, 0) = pattern[i % size];
    }
    void FillImage(Mirrored& image) {
        const Part part = PartOf(image);
        std::array<uint32_t, 4> color{};
        // The largest value is what a channel can hold, such as 65535 for two bytes, so nothing
        // has to be clamped. The shift is done in 64 bits, because four bytes need 1 << 32.
        for (uint32_t& channel : color)
            channel = uint32_t(RandomUpTo((uint64_t{1} << (8 * channelBytes_)) - 1));
        Expect(app_.Run(ComputeFillImage{.queue = queue_,
                                         .image = image.object,
                                         .color = color.data(),
                                         .origin = part.origin.data(),
                                         .region = part.region.data()}));
        // Copies the low bytes of each channel, which come first on a little-endian CPU. Formats
        // with fewer than four channels ignore the remaining colors: an element with two 16-bit
        // channels uses only the first two.
        for (uint64_t y = 0; y < part.region[1]; ++y)
            for (uint64_t x = 0; x < part.region[0]; ++x)
                for (uint64_t i = 0; i < image.element / channelBytes_; ++i)
                    std::memcpy(image.At(part.origin[0] + x, part.origin[1] + y) + i * channelBytes_,
                                &color[i], channelBytes_);
    }
    void CopyBuffer(Mirrored& from, Mirrored& to) {
        // The smaller buffer limits the size, so the subtractions for the offsets can't go below
        // zero. A size equal to a buffer's width leaves only offset 0 there.
        const uint64_t size = 4 * (1 + RandomUpTo(std::min(from.width, to.width) / 4 - 1)),
                       source = 4 * RandomUpTo((from.width - size) / 4),
                       target = 4 * RandomUpTo((to.width - size) / 4);
        // Within a buffer, the library refuses ranges that overlap, and also those that only touch.
        const bool touches = &from == &to && source <= target + size && target <= source + size;
        // With source 0 and size 8 in one buffer, target 8 only touches the range but is refused,
        // while target 12 is accepted.
        Expect(app_.Run(ComputeCopyBuffer{.queue = queue_,
                                          .source = from.object,
                                          .target = to.object,
                                          .sourceOffset = source,
                                          .targetOffset = target,
                                          .size = size}),
               touches ? Status::MemCopyOverlap : Status::Success);
        // A refused copy must not change anything, so the mirror stays as it is and the next check
        // verifies that.
        if (!touches)  // a single row, so there are no pitches
            CopyRows({from.At(source, 0), 0, to.At(target, 0), 0, size, 1});
    }
    void CopyRect(Mirrored& from, Mirrored& to) {
        // The step then runs no command, though it still counts.
        if (&from == &to) return;
        // A rectangle of bytes. Each buffer counts its rows with a pitch of its own. Even the largest
        // rectangle ends before byte 256, so it fits into the smallest buffer.
        const Place region{4 * (1 + RandomUpTo(7)), 1 + RandomUpTo(3), 1};
        // A pitch is never less than the row, so the rows of the rectangle don't overlap within a
        // buffer.
        const std::array pitches{region[0] + 4 * RandomUpTo(4), region[0] + 4 * RandomUpTo(4)};
        // At most, a row has 32 bytes, the pitch is 48, and four rows start at byte 16 of row 1.
        // The last one ends at (1 + 3) * 48 + 16 + 32 = 240.
        const Place source{4 * RandomUpTo(4), RandomUpTo(1), 0}, target{4 * RandomUpTo(4), RandomUpTo(1), 0};
        Expect(app_.Run(ComputeCopyRect{.queue = queue_,
                                        .source = from.object,
                                        .target = to.object,
                                        .sourceOrigin = source.data(),
                                        .targetOrigin = target.data(),
                                        .region = region.data(),
                                        .sourceRowPitch = pitches[0],
                                        .targetRowPitch = pitches[1]}));
        // For the mirror, a buffer is a single row, so the row number is turned into a byte offset
        // with the pitch of this command.
        CopyRows({from.At(source[0] + source[1] * pitches[0], 0), pitches[0],
                  to.At(target[0] + target[1] * pitches[1], 0), pitches[1], region[0], region[1]});
    }
    void CopyImage(Mirrored& from, Mirrored& to) {
        if (&from == &to) return;
        // The part fits the source but may be larger than the target. It is cut to the target's
        // size before the target's origin is chosen, or those subtractions would wrap around. A
        // part 40 wide becomes 20 for a target of that width, and x can then only be 0.
        Part part = PartOf(from);
        for (size_t i = 0; i < 2; ++i)
            part.region[i] = std::min(part.region[i], i == 0 ? to.width : to.height);
        const Place target{RandomUpTo(to.width - part.region[0]), RandomUpTo(to.height - part.region[1]), 0};
        Expect(app_.Run(ComputeCopyImage{.queue = queue_,
                                         .source = from.object,
                                         .target = to.object,
                                         .sourceOrigin = part.origin.data(),
                                         .targetOrigin = target.data(),
                                         .region = part.region.data()}));
        // Both images have the same format, so the bytes of an element in one of them hold for
        // both.
        CopyRows({from.At(part.origin[0], part.origin[1]), from.width * from.element,
                  to.At(target[0], target[1]), to.width * to.element, part.region[0] * from.element,
                  part.region[1]});
    }
    void CopyBetween(Mirrored& image, Mirrored& buffer, bool isToBuffer) {
        // Four elements are at least four bytes even in the format with one byte per element, so
        // each row is a multiple of four bytes.
        const Part part = PartOf(image, 4);
        const uint64_t row = part.region[0] * image.element, size = row * part.region[1];
        // Parts can have up to 64 * 32 * 16 = 32768 bytes, far more than the largest buffer, so
        // many of these steps run no command.
        if (size > buffer.width) return;  // it doesn't fit
        const uint64_t offset = 4 * RandomUpTo((buffer.width - size) / 4);
        uint8_t* const pixels = image.At(part.origin[0], part.origin[1]);
        const uint64_t pitch = image.width * image.element;
        if (isToBuffer) {
            Expect(app_.Run(ComputeCopyToBuffer{.queue = queue_,
                                                .image = image.object,
                                                .buffer = buffer.object,
                                                .origin = part.origin.data(),
                                                .region = part.region.data(),
                                                .offset = offset}));
            // In the buffer, the rows are packed, so their pitch is just their size. In the image,
            // it is the full width.
            return CopyRows({pixels, pitch, buffer.At(offset, 0), row, row, part.region[1]});
        }
        Expect(app_.Run(ComputeCopyToImage{.queue = queue_,
                                           .buffer = buffer.object,
                                           .image = image.object,
                                           .offset = offset,
                                           .origin = part.origin.data(),
                                           .region = part.region.data()}));
        CopyRows({buffer.At(offset, 0), row, pixels, pitch, row, part.region[1]});
    }
    // Takes the address that mapping returned. It has to come after the CPU's last access, as the
    // memory belongs to the application only while it is mapped.
    void Unmap(const Mirrored& mirrored, const void* address) {
        Expect(app_.Run(ComputeUnmap{.queue = queue_, .object = mirrored.object, .address = address}));
    }
    void MapBuffer(Mirrored& buffer) {
        // Any byte offset and size are allowed here, unlike in copies between buffers.
        const uint64_t offset = RandomUpTo(buffer.width - 1),
                       size = 1 + RandomUpTo(buffer.width - offset - 1);
        Status status{};
        auto* const address =
            static_cast<uint8_t*>(app_.Run(ComputeMapBuffer{.queue = queue_,
                                                            .buffer = buffer.object,
                                                            .access = ComputeMapBuffer::kWrite,
                                                            .offset = offset,
                                                            .size = size,
                                                            .status = &status})
                                      .address);
        // Returns before the address is used if mapping failed.
        ASSERT_TRUE(address && status == Status::Success);
        // The CPU sees the contents, and changes the first byte.
        EXPECT_TRUE(std::equal(address, address + size, buffer.At(offset, 0)));
        *address = *buffer.At(offset, 0) = uint8_t(RandomUpTo(255));
        Unmap(buffer, address);
    }
    void MapImage(Mirrored& image) {
        const Part part = PartOf(image);
        // The library sets the distance of the mapped rows. It may differ from that of the mirror,
        // so the loop below advances the two separately.
        uint64_t pitch = 0;
        Status status{};
        auto* const address =
            static_cast<uint8_t*>(app_.Run(ComputeMapImage{.queue = queue_,
                                                           .image = image.object,
                                                           .access = ComputeMapBuffer::kWrite,
                                                           .origin = part.origin.data(),
                                                           .region = part.region.data(),
                                                           .rowPitch = &pitch,
                                                           .status = &status})
                                      .address);
        ASSERT_TRUE(address && status == Status::Success);
        for (uint64_t y = 0; y < part.region[1]; ++y) {
            // Only the bytes of the part are compared and changed. What lies between the mapped
            // rows is left alone.
            uint8_t *const seen = address + y * pitch, *const row =
                                                           image.At(part.origin[0], part.origin[1] + y);
            // The CPU sees the contents, and changes the first byte of each row.
            EXPECT_TRUE(std::equal(seen, seen + part.region[0] * image.element, row));
            *seen = *row = uint8_t(RandomUpTo(255));
        }
        Unmap(image, address);
    }

    // The engine gives the same numbers everywhere, but the standard leaves the distribution's
    // algorithm open. A seed is therefore only sure to repeat a run with the same standard
    // library.
    std::mt19937_64 random_;
    // Must be declared before the context, which is made with it during initialization.
    ComputeApplication app_;
    void* const context_;
    ComputeHandle queue_ = nullptr;
    std::array<Mirrored, 2> buffers_, images_;
    uint64_t channelBytes_ = 1;
};

/// The environment variable MMD_STEPS sets the number of random runs on each GPU.
TEST(RandomComputeCommands, GiveTheSameResultsAsLoopsOnTheCpu) {
    constexpr int kSteps = 100;
    const char* const wanted = std::getenv("MMD_STEPS");
    // Text that doesn't begin with a number gives 0, and then nothing is run.
    const uint32_t runs = wanted ? uint32_t(std::strtoul(wanted, nullptr, 10)) : 20;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142}) {
        sim::Testbed bed({.chip = chip});
        bed.journal.recording = false;
        sim::Dx9Device& dx9 = bed.OpenDx9();
        sim::Dx11Device& dx11 = bed.OpenDx11();
        // HasFailure stays true after a failure, so the first seed that fails also ends the runs
        // on the remaining chips.
        for (uint32_t seed = 0; seed < runs && !HasFailure(); ++seed) {
            SCOPED_TRACE(testing::Message() << chip.family << ", seed " << seed);
            // The argument is constructed directly in the parameter, without a copy, whose
            // destructor would release the same handles again. It is gone before the next seed
            // starts.
            const auto run = [&](RandomCommands commands) {
                for (int step = 0; step < kSteps && !HasFailure(); ++step) {
                    commands.Step();
                    // Checks follow steps 4, 9 and so on up to 99, so the last command is covered,
                    // too. This needs a number of steps that is a multiple of five.
                    if (step % 5 == 4) commands.Check();  // after each fifth command, as it is slow
                }
            };
            // Even seeds use Direct3D 9 and odd ones Direct3D 11, so it takes at least two runs to
            // test both.
            seed % 2 == 0 ? run(RandomCommands(dx9, seed)) : run(RandomCommands(dx11, seed));
        }
    }
}

}  // namespace
}  // namespace mmd::random_steps_test
