#include "encode/first/engine/packet_builder.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "encode/first/engine/playback.h"
#include "encode/framework/picture_planes.h"
#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

engine::Group::Class GroupClassOf(TaskKind kind) {
    using enum engine::Group::Class;
    constexpr std::pair<TaskKind, engine::Group::Class> kClasses[] = {{TaskKind::Start, kStarts},
                                                                      {TaskKind::End, kEnds},
                                                                      {TaskKind::Settings, kSets},
                                                                      {TaskKind::Picture, kCodes},
                                                                      {TaskKind::Flush, kFlushes}};
    for (const auto& [own, groupClass] : kClasses)
        if (kind == own) return groupClass;
    return kOther;
}

}  // namespace

bool ReachesEngine(const Config& config, TaskKind kind) {
    // Test settings drop all tasks or certain kinds, to measure the library's own time without the engine.
    uint32_t point = Config::kTossPictures;
    if (kind == TaskKind::Start) point = Config::kTossStart;
    if (kind == TaskKind::End) point = Config::kTossEnd;
    if (kind == TaskKind::Settings) point = Config::kTossSettings;
    return !config.submitsNothing && !(config.tossPoints & (point | Config::kTossAll));
}

void PacketBuilder::Begin(uint32_t streamId) {
    count_ = 0;
    addresses_.clear();
    AddPacket(engine::kStream, /*payloadBytes=*/4)[0] = streamId;
}

/// Adds a packet: its size in bytes, its type and the payload, which is returned. The payload is all 0, and
/// empty if there is no space for the packet.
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

bool PacketBuilder::AddEmptyPacket(uint32_t type) {
    const size_t before = count_;
    AddPacket(type, 0);
    return count_ != before;
}

/// Has the submitter write the GPU address of `plane` into the payload, `offset` bytes after its start.
void PacketBuilder::AddAddress(std::span<uint32_t> payload, size_t offset, const HwSurface* plane) {
    if (!plane) return;
    addresses_.push_back({plane, static_cast<uint32_t>(payload.data() - words_.data() + offset / 4)});
}

/// Adds a packet with a buffer's address, and its `size` if given. Without such a buffer, just returns true.
bool PacketBuilder::AddBuffer(uint32_t type, const HwSurface* plane, std::optional<uint32_t> size) {
    if (!plane) return true;
    const auto payload = AddPacket(type, size ? sizeof(engine::Buffer) : sizeof(engine::Address));
    if (payload.empty()) return false;
    AddAddress(payload, 0, plane);
    if (size) Put(std::as_writable_bytes(payload), offsetof(engine::Buffer, size), *size);
    return true;
}

/// Adds the packet of the parameter in `slot`, which the task must have. Returns its payload.
std::span<uint32_t> PacketBuilder::AddBlock(const TaskBlocks& blocks, uint8_t slot) {
    const BlockPacket& packet = TaskBlocks::PacketOf(slot);
    const auto payload = AddPacket(packet.type, packet.bytes);
    if (!payload.empty()) std::memcpy(payload.data(), blocks.Get(slot).data(), packet.bytes);
    return payload;
}

/// Adds the packets of those parameters in `slots` that the task has, in that order.
bool PacketBuilder::AddBlocks(const TaskBlocks& blocks, std::span<const uint8_t> slots) {
    for (const uint8_t slot : slots) {
        if (!blocks.Has(slot)) continue;
        if (AddBlock(blocks, slot).empty()) return false;
        // Rate control blocks are followed by their layer, except for the first one. Each temporal layer has
        // two of these slots, one for each layer of quality.
        if (slot <= kRateControlSlot || slot >= kSearchSlot) continue;
        const uint32_t index = static_cast<uint32_t>(slot) - kRateControlSlot;
        const engine::RatesOfLayer layer{.layer = index / 2, .quality = index % 2};
        if (AddRecord(engine::kRatesOfLayer, layer).empty()) return false;
    }
    return true;
}

/// A group consists of a header, the session's buffers, and the packets of `task`, or without a task a flush.
/// The header is filled in last, as it says where the group ends.
bool PacketBuilder::WriteGroup(const Group& group, const Task* task) {
    if (options_.playback && task) {  // the recording replaces everything since `Begin`, also its packet
        addresses_.clear();
        count_ = options_.playback->Load(words_, addresses_, buffers_, *task);
        return count_ != 0;
    }
    const size_t start = count_, addresses = addresses_.size();
    const auto header = AddPacket(engine::kGroup, sizeof(engine::Group));
    const auto write = [&] {
        if (header.empty()) return false;
        if (task && !AddBuffer(engine::kReports, buffers_.feedback, buffers_.feedbackRecords)) return false;
        return AddBuffer(engine::kReferences, buffers_.references, {}) &&
               AddBuffer(engine::kOutput, buffers_.output, buffers_.outputAreaBytes) &&
               (task ? WriteTask(*task) : AddEmptyPacket(engine::kFlush));
    };
    if (!write()) {
        count_ = start;
        addresses_.resize(addresses);
        return false;
    }
    Put(std::as_writable_bytes(header), 0,
        engine::Group{.end = static_cast<uint32_t>(count_),
                      .taskClass = GroupClassOf(group.kind),
                      .dependencies = group.dependencies,
                      .reportPlace = group.ringPosition,
                      .instance = group.instance});
    return true;
}

/// Adds the packets for the task's kind, in the order that the engine expects. False if there is no space.
bool PacketBuilder::WriteTask(const Task& task) {
    switch (task.kind) {
        case TaskKind::Start: return WriteStart(task.blocks);
        case TaskKind::End: return AddEmptyPacket(engine::kEnd);
        case TaskKind::Settings: {
            constexpr uint8_t kFirst[] = {kPictureGroupSlot, kDisplayGroupSlot, kLayerGroupSlot};
            constexpr uint8_t kLast[] = {kMultiplexSlot, kExtraWordSlot};
            bool fits = AddBlocks(task.blocks, kFirst);
            for (uint8_t slot = kRateControlSlot; fits && slot <= kSwitchSlot; ++slot)
                fits = AddBlocks(task.blocks, {&slot, 1});
            return fits && AddBlocks(task.blocks, kLast);
        }
        case TaskKind::Picture: return WritePicture(task);
        case TaskKind::PictureParameters: return !AddBlock(task.blocks, kDisplayPictureSlot).empty();
        case TaskKind::Control: return AddEmptyPacket(engine::kControl);
        case TaskKind::Flush:  // `WriteGroup` adds these, as they come without a task
            break;
    }
    return false;
}

/// Adds clocks, options and the properties of the session.
bool PacketBuilder::WriteStart(const TaskBlocks& blocks) {
    if (options_.levels) {
        std::array<engine::Clocks, 6> clocks;
        std::ranges::transform(*options_.levels, clocks.begin(), [](const VideoLoadTracker::Level& level) {
            return engine::Clocks{level.lowestEngine, level.lowestMemory, level.engine};
        });
        if (AddRecord(engine::kClocks, clocks).empty()) return false;
    }
    if (AddRecord(engine::kOptions, engine::Options{.reservesCache = options_.reservesCache}).empty())
        return false;
    const uint8_t slots[] = {blocks.Has(kSessionSlot) ? kSessionSlot : kShortSessionSlot,
                             kScratchSlot,
                             kStreamSlot,
                             kLayerKindSlot,
                             4,  // the engine also knows these two parameters, but no session has them, and
                             5,  // `AddBlocks` leaves out what a task doesn't have
                             kMultiplexSlot};
    constexpr uint8_t kLast[] = {kSessionWordSlot};
    return AddBlocks(blocks, slots) &&
           AddBuffer(engine::kSecondOutput, buffers_.secondOutput, buffers_.secondOutputBytes) &&
           AddBlocks(blocks, kLast);
}

/// Adds the surfaces that go with a picture, then the picture itself with the layout of its input.
bool PacketBuilder::WritePicture(const Task& task) {
    auto picture = task.blocks.Get<engine::Picture>(kPictureSlot);
    VideoSurface* const reconstructed = task.reconstructed.Get();
    if (task.blocks.Has(kReconstructedSlot) && reconstructed) {
        const auto payload = AddBlock(task.blocks, kReconstructedSlot);
        if (payload.empty()) return false;
        const auto role = static_cast<PlaneRole>(picture.structure);
        AddAddress(payload, offsetof(engine::Reconstructed, luma),
                   reconstructed->GetPlane(role)->GetPlaneResource(0));
    }
    if (task.blocks.Has(kDirectReferenceSlot)) {
        VideoSurface *const first = task.direct[0].Get(), *const second = task.direct[1].Get();
        const auto payload = AddBlock(task.blocks, kDirectReferenceSlot);
        if (!first || !second || payload.empty()) return false;
        AddAddress(payload, offsetof(engine::DirectReference, luma), &PlaneOf(*first, 0));
        AddAddress(payload, offsetof(engine::DirectReference, second), &PlaneOf(*second, 0));
    }
    if (const HwSurface* const map = task.input.MapPlane()) {
        constexpr size_t kMapPacketBytes = 32;  // an `engine::Buffer`, and values that aren't used
        const auto payload = AddPacket(engine::kMap, kMapPacketBytes);
        if (payload.empty()) return false;
        AddAddress(payload, 0, map);
        Put(std::as_writable_bytes(payload), offsetof(engine::Buffer, size), task.input.MapBytes());
    }
    constexpr uint8_t kRefresh[] = {kRefreshSlot};
    if (!AddBlocks(task.blocks, kRefresh)) return false;

    const InputPicture::Layout layout = task.input.GetLayout();
    picture.chromaRow = layout.chromaRow;
    picture.lumaPitch = layout.lumaPitch;
    picture.chromaPitch = layout.chromaPitch;
    picture.layoutClass = layout.layoutClass;
    picture.tiling = layout.tiling;
    picture.packedLayout = layout.packed;
    const auto payload = AddRecord(engine::kPicture, picture);
    if (payload.empty()) return false;
    AddAddress(payload, offsetof(engine::Picture, luma), layout.luma);
    AddAddress(payload, offsetof(engine::Picture, chroma), layout.chroma);
    return true;
}

}  // namespace mmd::first
