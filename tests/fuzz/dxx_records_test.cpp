/*
 * Random arguments go to the library's Direct3D 11 function table on a simulated testbed, and a
 * round passes as long as nothing crashes. Each round seeds its own generator and opens a new
 * testbed and device, so no object outlives its round. AnyRecord fills whole records with numbers
 * from DxxNumber. The tests then overwrite handles with those of real objects, and reduce some
 * indexes so that calls get past the first checks. One test opens, lays out, locks and destroys
 * slices of a resource, the other sets states of a video processor and blits with them.
 */
#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <vector>

#include "simulator/host/testbed.h"

namespace mmd::dxx_records_test {
namespace {

using Table = DxxFunctionTable;

/// A random number, often near the limits of a type or a range, where faults are most likely, or a video
/// format (103 and 104).
uint32_t DxxNumber(std::minstd_rand& random) {
    constexpr uint32_t kEdges[] = {0, 1, 2, 3, 16, 64, 103, 104, 4096, 0x7FFFFFFF, 0x80000000, UINT32_MAX};
    // minstd_rand stays below 0x7FFFFFFF, so that limit and the larger numbers can only come from
    // the table.
    const auto number = static_cast<uint32_t>(random());
    // A drawn 20 is divisible by 4 and returned as it is, while 18 selects entry 18 % 12 = 6,
    // which is 103.
    return number % 4 == 0 ? number : kEdges[number % std::size(kEdges)];
}

/// A record with random contents. Its first field, the size, stays right or becomes smaller.
template <typename Record>
Record AnyRecord(std::minstd_rand& random) {
    // The size of a record has to be a multiple of 4: the division rounds down, but the copy below
    // reads all bytes of the record.
    std::array<uint32_t, sizeof(Record) / 4> words;
    for (uint32_t& word : words) word = DxxNumber(random);
    // For a record of 32 bytes, a quarter of the calls get a size from 0 to 31. It is never too
    // large, as that would promise the library memory that doesn't exist.
    words[0] = random() % 4 == 0 ? random() % sizeof(Record) : sizeof(Record);
    Record record;
    // The cast to void* avoids compiler warnings about records whose members have default values.
    // The copy overwrites those, too.
    std::memcpy(static_cast<void*>(&record), words.data(), sizeof record);
    return record;
}

/// Whatever a host writes into its records, the library touches no memory outside them. Addresses stay valid,
/// as the library can't check them.
TEST(RandomDirect3d11Records, ForResourcesDoNotCrashTheLibrary) {
    for (uint32_t round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        // Seeds 0 and 1 would start the same sequence in this generator, so the seeds begin at 1.
        std::minstd_rand random(round + 1);
        sim::Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        auto arguments = AnyRecord<DxxResourceArguments>(random);
        constexpr uint32_t kNv12 = 103;
        // DxxNumber alone would choose this format only about once in twelve records.
        if (random() % 2 == 0) arguments.format = kNv12;
        DxxResourceResult made;
        // Zero means success. A refused resource ends the round, as the steps below need its
        // handle.
        if (device.Call(&Table::CreateResource, &arguments, &made) != 0) continue;
        // Open, lock and destroy slices of the resource with random arguments.
        for (int step = 0; step < 12; ++step) {
            auto slice = AnyRecord<DxxSliceArguments>(random);
            auto layout = AnyRecord<DxxSliceLayout>(random);
            auto lock = AnyRecord<DxxLockArguments>(random);
            // The random handles must be replaced before any call, because the library would
            // follow them as addresses.
            slice.resource = layout.resource = lock.resource = made.resource;
            // Indexes of slices up to 3, so that some of them exist.
            slice.slice %= 4;
            layout.slice %= 4;
            DxxSliceResult opened;
            device.Call(&Table::OpenSlice, &slice, &opened);
            device.Call(&Table::SetSliceLayout, &layout);
            DxxLockedMemory memory;
            // The index isn't reduced here, so it often names no slice. When it does, this and
            // later steps use a slice that is already gone.
            if (random() % 4 == 0) device.Call(&Table::DestroySlice, made.resource, DxxNumber(random));
            if (device.Call(&Table::LockResource, &lock, &memory) == 0)
                device.Call(&Table::UnlockResource, &lock);
        }
        device.Call(&Table::DestroyResource, made.resource);
        device.Call(&Table::DestroyResource, made.resource);  // there is nothing left to destroy
    }
}

// Creates an enumerator, a processor and its two views, then sets random states and blits twelve
// times. Results aren't checked, so the calls go on with whatever the earlier ones have left.
TEST(RandomDirect3d11Records, ForVideoProcessorsDoNotCrashTheLibrary) {
    for (uint32_t round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        std::minstd_rand random(round + 1);
        sim::Testbed bed({.chip = round % 2 == 0 ? sim::kChip130 : sim::kChip146});
        sim::Dx11Device& device = bed.OpenDx11();
        constexpr uint32_t kFormats[] = {sim::kNv12, sim::kP010, sim::kYuy2, sim::kArgb8888};
        // Makes a surface of two slices with 64 x 48 pixels for a view. Each call creates another
        // one.
        const auto place = [&](uint32_t format) {
            return device.PlaceOf(
                device.CreateSurface({.width = 64, .height = 48, .format = format, .count = 2}).resource);
        };
        // A processor with an input and an output view. Most of their arguments are random.
        auto content = AnyRecord<DxxProcessorContent>(random);
        content.frameFormat = random() % 3;
        // Initialised because later calls pass these tickets even if the call that should fill
        // them has failed.
        Ticket enumerator{}, processor{}, input{}, output{};
        device.Call(&Table::CreateEnumerator, &content, &enumerator);
        // The last argument of the calls below is the host's handle for the new object.
        DxxProcessorCaps caps;
        device.Call(&Table::GetProcessorCaps, &enumerator, &caps);
        const DxxProcessorArguments arguments{.enumerator = &enumerator, .rateConversion = DxxNumber(random)};
        device.Call(&Table::CreateProcessor, &arguments, &processor, HostHandle{5});
        // The surface has slices 0 and 1, so an index of 2 or 3 lies outside it, and the count may
        // exceed it by far.
        const DxxInputViewArguments from{.resource = place(kFormats[random() % 4]),
                                         .enumerator = &enumerator,
                                         .slice = DxxNumber(random) % 4,
                                         .count = DxxNumber(random)};
        device.Call(&Table::CreateInputView, &from, &input, HostHandle{6});
        const DxxProcessorOutputViewArguments to{.resource = place(kFormats[random() % 4]),
                                                 .enumerator = &enumerator,
                                                 .count = static_cast<uint32_t>(random() % 3)};
        device.Call(&Table::CreateProcessorOutputView, &to, &output, HostHandle{7});

        // Random states of its streams, and blits with them.
        const auto number = [&] { return DxxNumber(random); };
        const auto flag = [&] { return static_cast<int32_t>(random() % 2); };
        // Negative numbers occur as well: UINT32_MAX becomes -1 and then about -0.14. The result
        // is always finite.
        const auto fraction = [&] { return static_cast<float>(static_cast<int32_t>(number())) / 7; };
        for (int step = 0; step < 12; ++step) {
            const auto any = [&] { return static_cast<int32_t>(number()); };
            // The random rectangle may be empty, reversed or far outside. The usual one fits into
            // the 64 x 48 pixels of the surfaces, so that some blits have a sensible area.
            const HostRect rect{any(), any(), any(), any()}, usual{4, 4, 60, 44};
            const HostRect* const chosen = random() % 2 == 0 ? &rect : &usual;
            // Only one of three streams changes in each step. The others aren't reset here.
            const uint32_t stream = random() % 3, bits = number();
            device.Call(&Table::SetTargetRect, &processor, flag(), chosen);
            device.Call(&Table::SetSourceRect, &processor, stream, flag(), chosen);
            device.Call(&Table::SetDestinationRect, &processor, stream, flag(), chosen);
            device.Call(&Table::SetColorBits, &processor, stream, &bits);
            device.Call(&Table::SetColorSpace, &processor, stream, number());
            device.Call(&Table::SetOutputColorSpace, &processor, number());
            device.Call(&Table::SetFrameFormat, &processor, stream, number());
            device.Call(&Table::SetFilter, &processor, stream, number(), flag(), any());
            device.Call(&Table::SetRotation, &processor, stream, flag(), number());
            device.Call(&Table::SetAlpha, &processor, stream, flag(), fraction());
            device.Call(&Table::SetLumaKey, &processor, stream, flag(), fraction(), fraction());
            device.Call(&Table::SetStereoOutput, &processor, flag());
            device.Call(&Table::SetStereoFormat, &processor, stream, flag(), number(), flag(), flag(),
                        number(), any());
            // Sizes up to 299 may be larger than the surfaces; UINT32_MAX, for example, becomes
            // 195.
            device.Call(&Table::SetConstriction, &processor, flag(), DxxSize{number() % 300, number() % 300});
            auto light = AnyRecord<DxxLightData>(random);
            // The size passed here is that of the whole record, even if AnyRecord has put a
            // smaller one into its first field.
            device.Call(&Table::SetLightData, &processor, stream, 1u, uint32_t(sizeof light),
                        static_cast<const void*>(&light));
            // Three entries are enough for the at most 3 past or future frames below. Raising
            // those limits needs a longer list, or the library would read behind it.
            std::vector<const Ticket*> neighbours(3, &input);
            std::vector<DxxProcessorStream> streams(random() % 4);
            for (DxxProcessorStream& shown : streams) {
                // isEnabled may also be 2, which is neither of the usual values of a flag.
                shown = {.isEnabled = number() % 3,
                         .outputIndex = number(),
                         .pastFrames = static_cast<uint32_t>(random() % 4),
                         .futureFrames = static_cast<uint32_t>(random() % 4),
                         .past = neighbours.data(),
                         .input = &input,
                         .future = neighbours.data()};
            }
            // The count matches the array, which may be empty. Everything that the streams point
            // to lives until the end of the step.
            device.Call(&Table::BlitProcessor, &processor, &output, number(), uint32_t(streams.size()),
                        streams.data());
        }
    }
}

}  // namespace
}  // namespace mmd::dxx_records_test
