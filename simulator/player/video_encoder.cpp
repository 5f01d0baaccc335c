#include "simulator/player/video_encoder.h"

#include <cstring>

namespace sim {
namespace {

constexpr uint32_t kH264 = 101, kVersion = 0x120000;

enum CommandNumber : uint32_t {
    kExchangeVersions = 1,
    kCreateSession = 5,
    kDestroySession = 6,
    kSetParameters = 12,
    kEncode = 13,
    kGetOutputs = 15,
    kReleaseOutputs = 16,
};

}  // namespace

VideoEncoder::VideoEncoder(Dx9Device& device, const Properties& properties) : channel_(device, kH264) {
    Open(properties);
}

VideoEncoder::VideoEncoder(Dx11Device& device, const Properties& properties) : channel_(device, kH264) {
    Open(properties);
}

void VideoEncoder::Open(const Properties& properties) {
    ApplicationRecord version(16, {{8, kVersion}}), answer(64);
    if (Command(kExchangeVersions, &version, &answer) != 0) return;

    ApplicationRecord stream(92, {{4, 6},
                                  {8, properties.width},
                                  {12, properties.height},
                                  {16, properties.profile},
                                  {20, properties.level},
                                  {24, 1},
                                  {28, 30},
                                  {32, 1},
                                  {40, 5},
                                  {52, properties.references},
                                  {56, properties.longTerm != 0},
                                  {60, properties.longTerm},
                                  {68, properties.isWireless}});
    ApplicationRecord layers(76, {{4, 7},
                                  {8, properties.width},
                                  {12, properties.height},
                                  {16, properties.profile},
                                  {20, properties.level},
                                  {28, 30},
                                  {32, 1},
                                  {52, 5},
                                  {60, properties.references},
                                  {64, properties.layers},
                                  {68, properties.longTerm != 0},
                                  {72, properties.longTerm}});
    constexpr uint32_t kPlain = 1, kWithLayers = 3;
    const bool hasLayers = properties.layers != 0;
    ApplicationRecord callback(24);
    ApplicationRecord session(40,
                              {{4, properties.onPicture != nullptr}, {8, hasLayers ? kWithLayers : kPlain}});
    callback.Put(8, properties.context).Put(16, properties.onPicture);
    session.Put(16, hasLayers ? layers.Address() : stream.Address()).Put(32, callback.Address());
    result_ = Command(kCreateSession, &session, nullptr);
}

uint32_t VideoEncoder::Command(uint32_t number, ApplicationRecord* in, ApplicationRecord* out,
                               std::span<const SurfaceHandle> surfaces) {
    ApplicationRecord command(40, {{0, number}});
    command.Put(8, session_).Put(24, in ? in->Address() : nullptr).Put(32, out ? out->Address() : nullptr);
    const uint32_t result = channel_.Send(command.Address(), surfaces);
    if (result != 0) return result;
    if (number == kCreateSession) session_ = command.Get<uint64_t>(8);
    return command.Get(16);
}

uint32_t VideoEncoder::SetParameters(ParameterItem item, ApplicationRecord record) {
    ApplicationRecord items(16, {{0, item}}), in(40, {{8, 1}}), out(64);
    items.Put(8, record.Address());
    in.Put(16, items.Address());
    return Command(kSetParameters, &in, &out);
}

uint32_t VideoEncoder::Encode(SurfaceHandle picture, const Request& request, uint32_t* frameId) {
    constexpr uint32_t kLongTerm = 1 << 4, kHeaders = 1 << 0, kEnds = 1 << 2, kMayKeep = 1 << 6,
                       kRefresh = 1 << 8;
    ApplicationRecord record(72, {{4, kLongTerm | kHeaders | kEnds | kMayKeep | kRefresh},
                                  {8, request.insertsHeaders},
                                  {12, static_cast<uint32_t>(request.part)},
                                  {16, static_cast<uint32_t>(request.type)},
                                  {20, request.insertsHeaders},
                                  {28, request.ends},
                                  {36, request.useOnly.has_value()},
                                  {40, request.useOnly.value_or(0)},
                                  {44, request.keepAs.has_value()},
                                  {48, request.keepAs.value_or(0)},
                                  {60, 1},
                                  {68, request.refreshes}});
    ApplicationRecord map(24, {{8, static_cast<uint32_t>(request.map.size())}, {12, 1}});
    map.Put(16, request.map.data());
    constexpr uint32_t kPicture = 1, kInput = 2, kReconstructed = 5, kMap = 6;
    ApplicationRecord items(64, {{0, kPicture}}), in(24), out(64);
    items.Put(8, record.Address());
    std::vector<SurfaceHandle> surfaces;
    uint32_t count = 1;
    const auto add = [&](uint32_t item, const void* address) {
        items.Put(size_t{16} * count, item).Put(size_t{16} * count + 8, address);
        ++count;
    };
    const auto addSurface = [&](uint32_t item, SurfaceHandle surface) {
        if (surface.resource == 0) return;
        add(item, nullptr);
        surfaces.push_back(surface);
    };
    addSurface(kInput, picture);
    addSurface(kReconstructed, request.reconstructed);
    if (!request.map.empty()) add(kMap, map.Address());
    in.Put(8, count).Put(16, items.Address());
    const uint32_t status = Command(kEncode, &in, &out, surfaces);
    if (frameId) *frameId = out.Get(8);
    return status;
}

uint32_t VideoEncoder::Finish() { return Encode({}, {.ends = true}); }

std::vector<VideoEncoder::Output> VideoEncoder::Take() {
    constexpr uint32_t kMost = 16, kRecordBytes = 56, kWantsPicture = 2;
    std::vector<std::byte> records(size_t{kMost} * kRecordBytes);
    std::vector<ApplicationRecord> pictures(kMost, ApplicationRecord(24));
    for (uint32_t i = 0; i < kMost; ++i) {
        ApplicationRecord record(kRecordBytes, {{4, kWantsPicture}});
        record.Put(40, pictures[i].Address());
        std::memcpy(records.data() + size_t{i} * kRecordBytes, record.Address(), kRecordBytes);
    }
    ApplicationRecord in(24, {{8, kMost}}), out(24);
    out.Put(16, records.data());
    std::vector<Output> outputs;
    if (Command(kGetOutputs, &in, &out) != 0) return outputs;
    for (uint32_t i = 0; i < out.Get(8); ++i) {
        ApplicationRecord record(kRecordBytes);
        std::memcpy(record.Address(), records.data() + size_t{i} * kRecordBytes, kRecordBytes);
        Output& output = outputs.emplace_back(Output{record.Get(8), record.Get(12), pictures[i].Get(8), {}});
        const auto* const data = record.Get<const std::byte*>(16);
        if (output.status == 1) output.data.assign(data, data + record.Get(24));
    }
    for (const Output& output : outputs) {
        constexpr uint32_t kWillComeAgain = 3;
        if (output.status == kWillComeAgain) continue;
        ApplicationRecord release(16, {{8, output.frameId}}), answer(64);
        Command(kReleaseOutputs, &release, &answer);
    }
    return outputs;
}

void DrawFrame(const SurfaceView& surface, const Frame& frame) {
    const bool hasTenBits = surface.layout.format == kP010;
    const auto put = [hasTenBits](std::span<std::byte> row, uint32_t x, uint16_t sample) {
        if (!hasTenBits) {
            row[x] = static_cast<std::byte>(sample);
            return;
        }
        const auto word = static_cast<uint16_t>(sample << 6);
        std::memcpy(&row[2 * x], &word, sizeof word);
    };
    for (uint32_t y = 0; y < frame.height; ++y) {
        const auto row = surface.Row(0, y);
        for (uint32_t x = 0; x < frame.width; ++x) {
            put(row, x, frame.planes[0][size_t{y} * frame.width + x]);
        }
    }
    for (uint32_t y = 0; y < frame.height / 2; ++y) {
        const auto row = surface.Row(1, y);
        for (uint32_t x = 0; x < frame.width; ++x) {
            put(row, x, frame.planes[1 + x % 2][size_t{y} * (frame.width / 2) + x / 2]);
        }
    }
}

}  // namespace sim
