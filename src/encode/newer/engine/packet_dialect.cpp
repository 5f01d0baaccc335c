#include "encode/newer/engine/packet_dialect.h"

#include "programs/engines/submission.h"

namespace mmd {
namespace {

using Form = PacketDialect::Form;
using programs::submission::kPacket;

constexpr size_t kEngines = 5;

/// The form of a packet for each engine, in the order of `PacketEngine`.
struct Row {
    Packet packet;
    std::array<Form, kEngines> forms;
};

// Each form is a type and a size in bytes with the packet's header. {}: the engine has no such packet.
// Columns: generations D, B and C, the decode engine, and the decode engine through interface 106.
constexpr Row kRows[] = {
    {Packet::Submission, {{{kPacket, 16}, {}, {kPacket, 16}, {}, {}}}},
    {Packet::Session, {{{1, 20}, {1, 24}, {1, 24}, {1, 24}, {1, 24}}}},
    {Packet::Task, {{{2, 20}, {2, 20}, {2, 20}, {2, 20}, {2, 20}}}},
    {Packet::FrameSize, {{{3, 44}, {3, 40}, {3, 40}, {3, 32}, {3, 104}}}},
    {Packet::Layers, {{{4, 16}, {4, 16}, {4, 16}, {4, 16}, {4, 16}}}},
    {Packet::LayerSelect, {{{5, 12}, {5, 12}, {5, 12}, {5, 12}, {5, 12}}}},
    {Packet::RateMethod, {{{6, 16}, {6, 16}, {6, 16}, {8, 16}, {8, 16}}}},
    {Packet::LayerRate, {{{7, 40}, {7, 40}, {7, 40}, {9, 40}, {9, 40}}}},
    {Packet::LayerQp, {{{8, 36}, {8, 36}, {8, 36}, {10, 36}, {10, 36}}}},
    {Packet::RateOptions, {{{9, 28}, {9, 24}, {9, 28}, {13, 20}, {14, 20}}}},
    {Packet::HeaderUnit, {{{10, 16}, {32, 16}, {10, 16}, {19, 16}, {}}}},
    {Packet::SliceHeader, {{{11, 200}, {10, 200}, {11, 200}, {11, 200}, {12, 200}}}},
    {Packet::TableSelect, {{{12, 36}, {}, {12, 36}, {}, {}}}},
    {Packet::TableOptions, {{{13, 36}, {}, {13, 36}, {}, {}}}},
    {Packet::Table, {{{14, 36}, {}, {14, 36}, {}, {}}}},
    {Packet::Picture, {{{15, 52}, {11, 52}, {15, 52}, {12, 84}, {13, 132}}}},
    {Packet::IntraRefresh, {{{16, 20}, {12, 20}, {16, 20}, {15, 20}, {16, 20}}}},
    {Packet::ReferencePool, {{{17, 612}, {13, 596}, {17, 608}, {16, 596}, {18, 16}}}},
    {Packet::OutputRing, {{{18, 28}, {14, 28}, {18, 28}, {17, 28}, {19, 20}}}},
    {Packet::ReadBuffer, {{{19, 20}, {15, 20}, {19, 20}, {}, {}}}},
    {Packet::QpMap, {{{20, 24}, {33, 24}, {20, 24}, {}, {}}}},
    {Packet::FeedbackRing, {{{21, 28}, {16, 28}, {21, 28}, {18, 28}, {20, 20}}}},
    {Packet::FeedbackSections, {{{22, 264}, {17, 264}, {22, 264}, {20, 264}, {}}}},
    {Packet::AnalysisOutput, {{{23, 56}, {}, {23, 36}, {}, {}}}},
    {Packet::SessionWord, {{{24, 12}, {34, 12}, {24, 12}, {21, 12}, {}}}},

    {Packet::StartSession,
     {{{0x1000001, 8}, {0x1000001, 8}, {0x1000001, 8}, {0x8000001, 8}, {0x8000001, 8}}}},
    {Packet::EndSession, {{{0x1000002, 8}, {0x1000002, 8}, {0x1000002, 8}, {0x8000002, 8}, {0x8000002, 8}}}},
    {Packet::Encode, {{{0x1000003, 8}, {0x1000003, 8}, {0x1000003, 8}, {0x8000003, 8}, {0x8000003, 8}}}},
    {Packet::FirstPreset, {{{0x1000006, 8}, {0x1000006, 8}, {0x1000006, 8}, {0x8000006, 8}, {}}}},
    {Packet::SecondPreset, {{{0x1000007, 8}, {0x1000007, 8}, {0x1000007, 8}, {0x8000007, 8}, {}}}},
    {Packet::ThirdPreset, {{{0x1000008, 8}, {0x1000008, 8}, {0x1000008, 8}, {0x8000008, 8}, {}}}},
    {Packet::Defaults, {{{0x1000009, 8}, {}, {0x1000009, 8}, {}, {}}}},
    {Packet::Run, {{{0x100000A, 8}, {}, {0x100000A, 8}, {}, {}}}},

    {Packet::EncodeMode, {{{0x10000002, 24}, {0x10000002, 24}, {0x10000002, 24}, {}, {}}}},
    {Packet::WrittenPicture,
     {{{0x10000003, 32}, {0x10000003, 32}, {0x10000003, 32}, {0x10000003, 32}, {17, 32}}}},
    {Packet::WrittenBuffer, {{{0x10000005, 20}, {0x10000008, 20}, {0x10000009, 20}, {}, {}}}},
    {Packet::PictureFlag, {{{0x10000006, 12}, {0x10000006, 12}, {0x10000006, 12}, {}, {}}}},
    {Packet::ReadPicture, {{{0x1000000A, 36}, {0x10000009, 32}, {0x1000000A, 32}, {}, {}}}},

    {Packet::H264SliceControl, {{{0x200001, 16}, {0x200001, 16}, {0x200001, 16}, {}, {}}}},
    {Packet::H264StreamOptions, {{{0x200002, 44}, {0x200002, 36}, {0x200002, 36}, {}, {}}}},
    {Packet::H264References, {{{0x200003, 76}, {0x200003, 24}, {0x200003, 24}, {}, {}}}},
    {Packet::H264Deblocking, {{{0x200004, 28}, {0x200004, 28}, {0x200004, 28}, {}, {}}}},
    {Packet::H264Tuning, {{{0x10200001, 84}, {0x10200001, 72}, {0x10200001, 76}, {}, {}}}},

    {Packet::HevcSliceControl, {{{0x100001, 20}, {0x100001, 20}, {0x100001, 20}, {6, 20}, {6, 20}}}},
    {Packet::HevcCodingTools, {{{0x100002, 36}, {0x100002, 36}, {0x100002, 36}, {7, 36}, {7, 36}}}},
    {Packet::HevcDeblocking, {{{0x100003, 36}, {0x100003, 32}, {0x100003, 36}, {14, 32}, {15, 32}}}},
    {Packet::HevcTuning,
     {{{0x10100001, 72}, {0x10100001, 72}, {0x10100001, 72}, {0x10000002, 116}, {11, 124}}}},
};
// `FormOf` uses the values of `Packet` as indices, so the rows must have its order.
static_assert(std::size(kRows) == kPackets);
static_assert([] {
    for (size_t i = 0; i < kPackets; ++i) {
        if (kRows[i].packet != static_cast<Packet>(i)) return false;
    }
    return true;
}());

constexpr PacketDialect kDialects[] = {
    PacketDialect(PacketEngine::GenerationD),  PacketDialect(PacketEngine::GenerationB),
    PacketDialect(PacketEngine::GenerationC),  PacketDialect(PacketEngine::Decode),
    PacketDialect(PacketEngine::Interface106),
};

}  // namespace

const PacketDialect& PacketDialect::Of(PacketEngine engine) { return kDialects[static_cast<size_t>(engine)]; }

PacketDialect::Form PacketDialect::FormOf(Packet packet) const {
    return kRows[static_cast<size_t>(packet)].forms[static_cast<size_t>(engine_)];
}

/// The engine's code for a kind of NAL unit. Empty if it doesn't have it.
std::optional<uint32_t> PacketDialect::CodeOf(HeaderUnit unit) const {
    const auto code = static_cast<uint32_t>(unit);  // as encode engines number them
    const bool isHdrMetadata = unit == HeaderUnit::MasteringDisplay || unit == HeaderUnit::ContentLight;
    if (!IsDecodeEngine()) {
        return isHdrMetadata && engine_ == PacketEngine::GenerationB ? std::nullopt : std::optional(code);
    }
    // The decode engine numbers the delimiter and the parameter sets from 1 on, but `Other` as the others do.
    if (isHdrMetadata || unit == HeaderUnit::Prefix) return {};
    return unit == HeaderUnit::Other ? code : code + 1;
}

/// The engine's code for a step of slice headers. Empty if it doesn't have it.
std::optional<uint32_t> PacketDialect::CodeOf(SliceStep step) const {
    struct Codes {
        std::optional<uint32_t> encode, decode;  // for encode engines, and for the decode engine
    };
    // In the order of `SliceStep`.
    constexpr Codes kCodes[] = {
        {0, 0},         // End
        {1, 2},         // Copy
        {0x20000, {}},  // FirstMacroblock: only in H.264, which the decode engine doesn't encode
        {0x20001, {}},  // MacroblockQpDelta: the same
        {0x10001, 3},   // FirstSegment
        {0x10002, 4},   // SegmentAddress
        {0x10000, 1},   // SliceBegin
        {0x10003, 5},   // SliceQpDelta
        {0x10004, {}},  // SaoFlags
        {0x10005, {}},  // LoopFilterFlag
    };
    const Codes& codes = kCodes[static_cast<size_t>(step)];
    if (IsDecodeEngine()) return codes.decode;
    // The last two steps are only for sample adaptive offset, which generation B doesn't have.
    return engine_ == PacketEngine::GenerationB && step >= SliceStep::SaoFlags ? std::nullopt : codes.encode;
}

/// The version of the packets, which the packet `Session` tells the engine.
uint32_t PacketDialect::Version() const {
    // In the order of `PacketEngine`. Interface 106 has no versions.
    constexpr uint32_t kVersions[] = {0x1000D, 0x1000C, 0x1000E, 0x10003, 0};
    return kVersions[static_cast<size_t>(engine_)];
}

/// Bytes of the two sections with statistics that the engine can append to a report.
std::array<uint32_t, 2> PacketDialect::FeedbackSections() const {
    if (IsDecodeEngine()) return {220, 116};
    return {224, 152};
}

}  // namespace mmd
