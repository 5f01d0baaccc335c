#include "encode/newer/engine/packet_builder.h"

#include <gtest/gtest.h>
#include <memory>
#include <vector>

#include "gpu/hw_surface.h"
#include "simulator/host/testbed.h"

namespace mmd::packet_builder_test {
namespace {

/// A device with two buffers of 1024 bytes.
struct Bed {
    Bed() : device(*bed.OpenDx9().Library()), plane(device), other(device) {
        plane.pitch = other.pitch = 256;
        plane.height = other.height = 4;
        plane.bytesPerElement = other.bytesPerElement = 1;
    }

    sim::Testbed bed;
    GpuDevice& device;
    HwSurface plane, other;
};

/// Packets for an engine that begin with the headers of a task.
std::unique_ptr<PacketBuilder> Begin(PacketEngine engine, const HwSurface& session) {
    auto packets = std::make_unique<PacketBuilder>(PacketDialect::Of(engine));
    packets->Begin({.sessionBuffer = &session, .streamId = 7, .task = 5, .records = 1});  // any numbers
    return packets;
}

/// Engines have the same kinds of packets, but with other numbers, and with the fields in another order.
TEST(EncodePacketBuilder, WritesTheTaskHeadersThatEachEngineExpects) {
    struct Case {
        PacketEngine engine;
        /// All values of a submission whose task ends a session. Each packet begins with its size in bytes
        /// and its type. The addresses of buffers are still 0.
        std::vector<uint32_t> words;
    };
    // Only the first engine here wants a packet with the size of the submission, 64 bytes. The next packet
    // names the session by the address of its buffer, and has the version of the packets or the stream's
    // number 7. The last two are the same on all engines: the header of the task, with the 28 bytes up to its
    // end and its number 5, and the end of the session.
    const Case cases[] = {
        {PacketEngine::GenerationD,
         {16, 0x30000001, 2, 64, 20, 1, 0x1000D, 0, 0, 20, 2, 28, 5, 1, 8, 0x1000002}},
        {PacketEngine::GenerationB, {24, 1, 0x1000C, 0, 0, 1, 20, 2, 28, 5, 1, 8, 0x1000002}},
        {PacketEngine::Decode, {24, 1, 0, 0x10003, 0, 0, 20, 2, 28, 5, 1, 8, 0x8000002}},
        {PacketEngine::Interface106, {24, 1, 7, 0, 0, 0, 20, 2, 28, 5, 1, 8, 0x8000002}},
    };
    Bed bed;
    for (const auto& [engine, words] : cases) {
        SCOPED_TRACE(testing::Message() << "engine " << static_cast<int>(engine));
        const auto packets = Begin(engine, bed.plane);
        packets->Write(Packet::EndSession);
        ASSERT_EQ(packets->Finish(), Status::Ok);
        EXPECT_EQ(std::vector(packets->Words().begin(), packets->Words().end()), words);
        ASSERT_EQ(packets->Addresses().size(), 1u) << "that of the session's buffer";
    }
}

/// An older engine has fewer packets, and shorter ones.
TEST(EncodePacketBuilder, LeavesOutPacketsAndFieldsThatTheEngineLacks) {
    Bed bed;
    const auto packets = Begin(PacketEngine::GenerationB, bed.plane);
    const size_t before = packets->Words().size();
    // This engine has no such packet, and the next one without the fifth value. That begins with its size in
    // bytes, 24, and its type, 9.
    packets->Write(Packet::TableSelect, packet::TableSelect{1, 2, 3});
    EXPECT_EQ(packets->Words().size(), before);
    packets->Write(Packet::RateOptions, packet::RateOptions{1, 2, 3, 4, 5});
    const std::span words = packets->Words().subspan(before);
    EXPECT_EQ(std::vector(words.begin(), words.end()), (std::vector<uint32_t>{24, 9, 1, 2, 3, 4}));

    // Bytes of a header unit are packed into 32-bit values.
    const std::vector unit(13, std::byte{0xA1});
    packets->WriteHeaderUnit(HeaderUnit::SequenceSet, unit);
    EXPECT_EQ(packets->Words().back(), 0xA1000000u) << "the first byte is the highest";
    // The packet before, and one for the unit: size, type, kind, bytes, and 13 bytes in four values.
    EXPECT_EQ(packets->Words().size() - before, 6u + 8u);
    packets->WriteHeaderUnit(HeaderUnit::ContentLight, unit);
    EXPECT_EQ(packets->Finish(), Status::NotSupported) << "the engine can't write this unit";
}

/// The builder must stop before the end of the command buffer, and return the first failure, not a later one.
TEST(EncodePacketBuilder, FailsWithOutOfMemoryWhenThereAreTooManyPackets) {
    Bed bed;
    const auto packets = Begin(PacketEngine::GenerationD, bed.plane);
    // Each of these packets has the address of a buffer.
    for (int i = 0; i < 100; ++i)
        packets->Write(Packet::OutputRing, packet::OutputRing{},
                       {{&packet::OutputRing::address, &bed.plane}});
    EXPECT_EQ(packets->Addresses().size(), 64u) << "the most that the host accepts";
    packets->Refuse();  // a second failure, whose status would be another one
    EXPECT_EQ(packets->Finish(), Status::OutOfMemory);
    // Packets without addresses fill the command buffer.
    packets->Begin({.sessionBuffer = &bed.plane});
    for (int i = 0; i < 1000; ++i) packets->Write(Packet::LayerQp);
    EXPECT_LE(packets->Words().size(), EncodeSubmitter::kMostDwords);
    EXPECT_EQ(packets->Finish(), Status::OutOfMemory);
}

/// The host needs this to synchronise the engine with others that use the same memory.
TEST(EncodePacketBuilder, ListsTheMemoryThatTheEngineReadsAndWrites) {
    Bed bed;
    const auto packets = Begin(PacketEngine::GenerationD, bed.plane);
    packets->Write(Packet::FeedbackRing, packet::ReportRing{}, {{&packet::ReportRing::address, &bed.plane}});
    packets->Write(Packet::Picture, packet::Picture{}, {{&packet::Picture::luma, &bed.other}});
    packets->Write(Packet::OutputRing, packet::OutputRing{}, {{&packet::OutputRing::address, &bed.other}});
    std::vector<PacketBuilder::MemoryUse> read, written;
    packets->ListAllocations(read, written);
    // Buffer, offset and size. The engine writes all reports, but of the indices before them only the second.
    using Uses = std::vector<PacketBuilder::MemoryUse>;
    EXPECT_EQ(read, (Uses{{&bed.other, 0, 1024}, {&bed.plane, 0, 1024}}));
    EXPECT_EQ(written, (Uses{{&bed.other, 0, 1024}, {&bed.plane, 8, 1016}, {&bed.plane, 4, 4}}));
}

}  // namespace
}  // namespace mmd::packet_builder_test
