#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "encode/film.h"
#include "encode/framework/interface_handler.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

namespace mmd::encoder_records_test {
namespace {

using encode_test::UseOldDisplayEngine;
using sim::ApplicationRecord;

/// A random number, often near the limits of a type or a range, where faults are most likely.
uint32_t Number(std::minstd_rand& random) {
    constexpr uint32_t kEdges[] = {0, 1, 2, 3, 16, 64, 320, 1080, 4096, 0x7FFFFFFF, 0x80000000, UINT32_MAX};
    const auto number = static_cast<uint32_t>(random());
    return number % 4 == 0 ? number : kEdges[number % std::size(kEdges)];
}

/// Whatever applications write into the records of their commands, the library touches no memory outside
/// them, and a new encoder works. Addresses and lengths of lists stay valid, as the library can't check them.
/// The round's number is the random seed.
TEST(RandomEncoderParameters, LeaveTheNextEncoderWorking) {
    for (uint32_t round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        std::minstd_rand random(round + 1);
        sim::Testbed bed;
        bed.onProblem = [](const std::string&) {};  // the engine may report senseless pictures
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 320, .height = 240});
        // Every other round has four temporal layers.
        const sim::VideoEncoder::Properties usual{.width = 320, .height = 240, .layers = round % 2 * 4};
        {
            sim::VideoEncoder encoder(device, usual);
            for (int step = 0; step < 40; ++step) {
                // Twelve random values in a record of a random group of parameters.
                constexpr uint32_t kGroups[] = {1, 2, 3, 4,  5, 6,
                                                7, 8, 9, 10, 12};  // all but the rate of a layer
                ApplicationRecord record(1024);
                for (int i = 0; i < 12; ++i) record.Put(4 * (random() % 140 + 1), Number(random));
                const auto group = kGroups[random() % std::size(kGroups)];
                encoder.SetParameters(static_cast<sim::VideoEncoder::ParameterItem>(group), record);
                encoder.Encode(surface,
                               {.type = static_cast<sim::VideoEncoder::Type>(random() % 8),
                                .keepAs = random() % 4 == 0 ? std::optional(Number(random)) : std::nullopt});
                encoder.Take();
            }
        }
        sim::VideoEncoder encoder(device, {.width = 320, .height = 240});
        EXPECT_EQ(encoder.Encode(surface), 0u);
        EXPECT_EQ(encoder.Take().size(), 1u);
    }
}

/// A command, and the offsets in its input and output records at which addresses of further records stand.
struct CommandForm {
    uint32_t number;
    std::vector<size_t> in{}, out{};
};
// All commands but those that take a handle, parameters or surfaces, or return outputs. From 49 on, they are
// for encoders of what a display shows.
const CommandForm kCommandForms[] = {{1},           {2},           {3, {}, {16}},
                                     {4, {}, {8}},  {5, {16}},     {7},
                                     {8, {}, {8}},  {9, {}, {8}},  {10, {}, {8}},
                                     {11, {}, {8}}, {14},          {16},
                                     {17, {16}},    {18, {}, {8}}, {19, {}, {8}},
                                     {20, {}, {8}}, {21, {}, {8}}, {22, {}, {8}},
                                     {23, {}, {8}}, {24, {}, {8}}, {25, {16}, {8}},
                                     {49},          {50},          {52, {8}, {8}},
                                     {53, {8, 16}}, {54},          {55},
                                     {56},          {58},          {59},
                                     {60}};

/// Commands that query capabilities, or create or reconfigure streams, get records with random contents.
/// Memory after the application's records must stay unchanged.
TEST(RandomEncoderCommands, NeverWritePastTheirRecords) {
    // Numbers of commands: they create a stream or a display encoder, or reconfigure a stream.
    constexpr uint32_t kCreate = 5, kCreateDisplay = 50, kConfigure = 17;
    constexpr uint32_t kCapabilities = 1, kDisplayCapabilities = 49;
    uint32_t streams = 0, displays = 0;
    for (uint32_t round = 0; round < 25; ++round) {
        SCOPED_TRACE(round);
        std::minstd_rand random(round + 1);
        sim::Testbed bed;
        bed.onProblem = [](const std::string&) {};
        UseOldDisplayEngine(bed.recordB);     // which these commands use for displays
        constexpr uint32_t kFirstH264 = 101;  // the interface with these commands
        const auto encoders = InterfaceHandler::Create(*bed.OpenDx9().Library(), kFirstH264);
        uint64_t session = 0,
                 display = 0;  // handles of the last stream and display encoder that were created
        for (int step = 0; step < 120; ++step) {
            const CommandForm& form = kCommandForms[random() % std::size(kCommandForms)];
            // Records of the library have up to 1024 bytes. What follows belongs to the application.
            constexpr uint32_t kBytes = 2200, kLongest = 1024, kOthers = 0x5EED5EED;
            ApplicationRecord in(kBytes), out(kBytes), further(kBytes), answer(kBytes);
            // In half of the steps, sizes are valid, so that some streams are created.
            const bool isUsual = random() % 2 == 0;
            for (ApplicationRecord* const record : {&in, &further}) {
                for (int i = 0; i < 12; ++i) record->Put(4 * (random() % 24 + 1), Number(random));
                if (!isUsual) continue;
                // At which offsets the record has the stream's size and frame rate depends on the command.
                const bool isDisplay = form.number == kCreateDisplay;
                const size_t sizeAt = isDisplay ? 16 : 8, rateAt = form.number == kConfigure ? 24
                                                                   : isDisplay               ? 32
                                                                                             : 28;
                const uint32_t usual[] = {640, 480, 66, 40};  // width, height, profile, level
                for (size_t i = 0; i < std::size(usual); ++i) record->Put(sizeAt + 4 * i, usual[i]);
                record->Put(rateAt, 30u).Put(rateAt + 4, 1u);  // pictures, and the seconds that they take
            }
            constexpr size_t kFlags = 4, kCodec = 8, kVersion = 8, kPacketFlavour = 12,
                             kDisplayKind = 44;  // offsets
            if (form.number == kCreate || form.number == kConfigure) {
                // No callback, and H.264 without or with temporal layers.
                in.Put(kFlags, 0u).Put(kCodec, random() % 2 == 0 ? 1u : 3u);
            }
            if (form.number == kCapabilities || form.number == kDisplayCapabilities)
                in.Put(kVersion, static_cast<uint32_t>(random() % 20 << 16));  // in the upper half
            if (form.number == kCreateDisplay)
                in.Put(kPacketFlavour, uint32_t(random() % 3)).Put(kDisplayKind, uint32_t(1 + random() % 6));
            for (const size_t place : form.in) in.Put(place, further.Address());
            for (const size_t place : form.out) out.Put(place, answer.Address());
            // The command has its number, the stream, a result, and the addresses of its input and output.
            constexpr size_t kNumber = 0, kHandle = 8, kResult = 16, kInput = 24, kOutput = 32;  // offsets
            ApplicationRecord command(40);
            command.Put(kNumber, form.number).Put(kHandle, form.number > kCreateDisplay ? display : session);
            command.Put(kInput, in.Address()).Put(kOutput, out.Address());
            for (ApplicationRecord* const record : {&out, &answer}) record->Put(kLongest, kOthers);
            encoders->Execute(ClientRecord(command.Address()), {});
            for (const ApplicationRecord* const record : {&out, &answer})
                ASSERT_EQ(record->Get(kLongest), kOthers) << "command " << form.number;
            if (command.Get(kResult) != 0) continue;  // the command has failed
            if (form.number == kCreate) {
                session = command.Get<uint64_t>(kHandle);
                ++streams;
            }
            if (form.number == kCreateDisplay) {
                display = command.Get<uint64_t>(kHandle);
                ++displays;
            }
        }
        // A new stream works after any of these commands.
        sim::Dx9Device& device = bed.OpenDx9();
        sim::VideoEncoder encoder(device, {.width = 320, .height = 240});
        EXPECT_EQ(encoder.Encode(device.CreateSurface({.width = 320, .height = 240})), 0u);
        EXPECT_EQ(encoder.Take().size(), 1u);
    }
    // Enough commands were valid.
    EXPECT_GT(streams, 20u);
    EXPECT_GT(displays, 5u);
}

}  // namespace
}  // namespace mmd::encoder_records_test
