#include "encode/first/engine/packet_builder.h"

#include <algorithm>
#include <cstring>

#include "encode/first/engine/playback.h"
#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

enum PacketType : uint32_t {
    kStreamPacket = 0x1,
    kGroupPacket = 0x2,
    kEndPacket = 0x2000001,
    kControlPacket = 0x3000004,
    kLayerPacket = 0x4000006,
    kReferencesPacket = 0x5000001,
    kSecondOutputPacket = 0x5000003,
    kOutputPacket = 0x5000004,
    kFeedbackPacket = 0x5000005,
    kFlushPacket = 0x5000008,
    kLevelsPacket = 0x5000009,
    kMapPacket = 0x500000A,
    kOptionsPacket = 0x500000C,
};

uint32_t GroupClassOf(TaskKind kind) {
    switch (kind) {
        case TaskKind::Start:
            return 0;
        case TaskKind::End:
            return 1;
        case TaskKind::Settings:
            return 2;
        case TaskKind::Picture:
            return 3;
        case TaskKind::Flush:
            return 4;
        default:
            return 5;
    }
}

}  // namespace

bool ReachesEngine(const Config& config, TaskKind kind) {
    uint32_t point = Config::kTossPictures;
    if (kind == TaskKind::Start) point = Config::kTossStart;
    if (kind == TaskKind::End) point = Config::kTossEnd;
    if (kind == TaskKind::Settings) point = Config::kTossSettings;
    return !config.submitsNothing && !(config.tossPoints & (point | Config::kTossAll));
}

void PacketBuilder::Begin(uint32_t streamId) {
    count_ = 0;
    addresses_.clear();
    AddPacket(kStreamPacket, 4)[0] = streamId;
}

std::span<uint32_t> PacketBuilder::AddPacket(uint32_t type, size_t payloadBytes) {
    const size_t dwords = 2 + payloadBytes / 4;
    if (words_.size() - count_ < dwords) return {};
    const auto packet = std::span(words_).subspan(count_, dwords);
    count_ += dwords;
    std::ranges::fill(packet, 0u);
    packet[0] = static_cast<uint32_t>(4 * dwords);
    packet[1] = type;
    return packet.subspan(2);
}

bool PacketBuilder::AddMark(uint32_t type) {
    const size_t before = count_;
    AddPacket(type, 0);
    return count_ != before;
}

void PacketBuilder::NameAddress(std::span<uint32_t> payload, size_t offset, const HwSurface* plane) {
    if (!plane) return;
    addresses_.push_back({plane, static_cast<uint32_t>(payload.data() - words_.data() + offset / 4)});
}

bool PacketBuilder::AddBuffer(uint32_t type, const HwSurface* plane, std::optional<uint32_t> size) {
    if (!plane) return true;
    const auto payload = AddPacket(type, size ? 12 : 8);
    if (payload.empty()) return false;
    NameAddress(payload, 0, plane);
    if (size) payload[2] = *size;
    return true;
}

std::span<uint32_t> PacketBuilder::AddBlock(const TaskBlocks& blocks, uint8_t slot) {
    const BlockPacket& packet = TaskBlocks::PacketOf(slot);
    const auto payload = AddPacket(packet.type, packet.bytes);
    if (!payload.empty()) std::memcpy(payload.data(), blocks.Get(slot).data(), packet.bytes);
    return payload;
}

bool PacketBuilder::AddBlocks(const TaskBlocks& blocks, std::span<const uint8_t> slots) {
    for (const uint8_t slot : slots) {
        if (!blocks.Has(slot)) continue;
        if (AddBlock(blocks, slot).empty()) return false;
        const uint32_t layer = static_cast<uint32_t>(slot) - kRateControlSlot;
        if (slot <= kRateControlSlot || slot >= kMotionSlot) continue;
        // All but the first rate control say for which layer they are.
        const auto selector = AddPacket(kLayerPacket, 8);
        if (selector.empty()) return false;
        selector[0] = layer / 2;
        selector[1] = layer % 2;
    }
    return true;
}

bool PacketBuilder::WriteGroup(const Group& group, const Task* task) {
    if (options_.playback && task) {
        addresses_.clear();
        count_ = options_.playback->Load(words_, addresses_, buffers_, *task);
        return count_ != 0;
    }
    const size_t start = count_, addresses = addresses_.size();
    const auto header = AddPacket(kGroupPacket, 24);
    const auto write = [&] {
        if (header.empty()) return false;
        header[1] = GroupClassOf(group.kind);
        header[2] = group.dependencies[0];
        header[3] = group.dependencies[1];
        header[4] = group.ringPosition;
        header[5] = group.instance;
        if (task && !AddBuffer(kFeedbackPacket, buffers_.feedback, buffers_.feedbackRecords)) return false;
        return AddBuffer(kReferencesPacket, buffers_.references, {}) &&
               AddBuffer(kOutputPacket, buffers_.output, buffers_.outputAreaBytes) &&
               (task ? WriteTask(*task) : AddMark(kFlushPacket));
    };
    if (!write()) {
        count_ = start;
        addresses_.resize(addresses);
        return false;
    }
    header[0] = static_cast<uint32_t>(count_);
    return true;
}

bool PacketBuilder::WriteTask(const Task& task) {
    switch (task.kind) {
        case TaskKind::Start:
            return WriteStart(task.blocks);
        case TaskKind::End:
            return AddMark(kEndPacket);
        case TaskKind::Settings: {
            constexpr uint8_t kSlots[] = {kPictureGroupSlot,
                                          kDisplayGroupSlot,
                                          kLayerGroupSlot,
                                          kRateControlSlot,
                                          kRateControlSlot + 1,
                                          kRateControlSlot + 2,
                                          kRateControlSlot + 3,
                                          kRateControlSlot + 4,
                                          kRateControlSlot + 5,
                                          kRateControlSlot + 6,
                                          kRateControlSlot + 7,
                                          kMotionSlot,
                                          kSecondMotionSlot,
                                          kToolSlot,
                                          kVuiSlot,
                                          kHrdSlot,
                                          kTimingSlot,
                                          kRegionSlot,
                                          kLastGroupSlot,
                                          kMultiplexSlot,
                                          kExtraWordSlot};
            return AddBlocks(task.blocks, kSlots);
        }
        case TaskKind::Picture:
            return WritePicture(task);
        case TaskKind::PictureParameters:
            return !AddBlock(task.blocks, kDisplayPictureSlot).empty();
        case TaskKind::Control:
            return AddMark(kControlPacket);
        case TaskKind::Flush:
            break;
    }
    return false;
}

bool PacketBuilder::WriteStart(const TaskBlocks& blocks) {
    if (options_.levels) {
        auto payload = AddPacket(kLevelsPacket, 72);
        if (payload.empty()) return false;
        for (const VideoLoadTracker::Level& level : *options_.levels) {
            payload[0] = level.lowestEngine;
            payload[1] = level.lowestMemory;
            payload[2] = level.engine;
            payload = payload.subspan(3);
        }
    }
    const auto options = AddPacket(kOptionsPacket, 8);
    if (options.empty()) return false;
    options[1] = options_.reservesCache;
    const uint8_t slots[] = {blocks.Has(kSessionSlot) ? kSessionSlot : kShortSessionSlot,
                             kScratchSlot,
                             kStreamSlot,
                             kLayerKindSlot,
                             4,
                             5,
                             kMultiplexSlot};
    constexpr uint8_t kLast[] = {kSessionWordSlot};
    return AddBlocks(blocks, slots) &&
           AddBuffer(kSecondOutputPacket, buffers_.secondOutput, buffers_.secondOutputBytes) &&
           AddBlocks(blocks, kLast);
}

bool PacketBuilder::WritePicture(const Task& task) {
    VideoSurface* const reconstructed = task.reconstructed.Get();
    if (task.blocks.Has(kReconstructedSlot) && reconstructed) {
        const auto payload = AddBlock(task.blocks, kReconstructedSlot);
        if (payload.empty()) return false;
        constexpr size_t kStructure = 4;
        const auto role = At<PlaneRole>(task.blocks.Get(kPictureSlot), kStructure);
        NameAddress(payload, 0, reconstructed->GetPlane(role)->GetPlaneResource(0));
    }
    if (const HwSurface* const map = task.input.MapPlane()) {
        const auto payload = AddPacket(kMapPacket, 32);
        if (payload.empty()) return false;
        NameAddress(payload, 0, map);
        payload[2] = task.input.MapBytes();
    }
    constexpr uint8_t kRefresh[] = {kRefreshSlot};
    if (!AddBlocks(task.blocks, kRefresh)) return false;

    const auto picture = AddBlock(task.blocks, kPictureSlot);
    if (picture.empty()) return false;
    const InputPicture::Layout layout = task.input.GetLayout();
    const auto bytes = std::as_writable_bytes(picture);
    Put(bytes, 44, std::array{layout.chromaRow, layout.lumaPitch, layout.chromaPitch});
    Put(bytes, 56, layout.layoutClass);
    Put(bytes, 57, layout.tiling);
    Put(bytes, 60, layout.packed);
    NameAddress(picture, 28, layout.luma);
    NameAddress(picture, 36, layout.chroma);
    return true;
}

}  // namespace mmd::first
