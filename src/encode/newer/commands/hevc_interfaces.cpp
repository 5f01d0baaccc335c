#include "encode/newer/commands/codec_handler.h"
#include "encode/newer/hevc102_session.h"
#include "encode/newer/hevc106_session.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// The commands in the order of their numbers, from 1 on.
constexpr auto kHevcCommands = [] {
    using enum PropertyCommand;
    return std::array{GetVersion,    Create,           SetState,           GetProperty, SetProperty,
                      GetRange,      GetChoices,       HasProperty,        SetPreset,   Unsupported,
                      WriteVideoSet, WriteSequenceSet, WritePictureSet,    Encode,      PollOutput,
                      Destroy,       SetUsability,     SetDisplayMetadata, QueryEngine, CreateWithCallback};
}();
/// Interface 106 has only the first 16 of these.
constexpr size_t kCommands106 = 16;

/// The value of the output property `kOutputType`: that of the `HevcPictureType`, but counted from 1.
uint64_t TypeOfPicture(const EncodeOutput& output) { return output.picture.pictureTypeCode + 1; }

using Output = CodecHandler::OutputProperty;

constexpr auto kOutputs102 = WithCommonOutputs<Hevc102Property::kFirstOutput>(std::array{
    Output{Hevc102Property::kOutputKind, PropertyType::Unsigned,
           [](const EncodeOutput& o) { return uint64_t{o.picture.type == PictureKind::Intra ? 1u : 2u}; },
           /*isAlwaysThere=*/true},
    Output{Hevc102Property::kOutputType, PropertyType::Unsigned, TypeOfPicture,
           /*isAlwaysThere=*/true}});

constexpr auto kOutputs106 = WithCommonOutputs<Hevc106Property::kFirstOutput>(
    std::array{Output{Hevc106Property::kOutputTime, PropertyType::Unsigned,
                      [](const EncodeOutput& o) { return uint64_t{o.encodeTime}; }},
               // Applications get 2 for the engine's mode 1, and 1 for any other.
               Output{Hevc106Property::kOutputMode, PropertyType::Unsigned,
                      [](const EncodeOutput& o) { return uint64_t{o.isMode1 ? 2u : 1u}; },
                      /*isAlwaysThere=*/true}});

// The engine, counted from 0, for each value of `instance` in an application's request. Applications count
// the engines from 1, and 0 also stands for the first one. Interface 106 has two engines, but accepts 3 as
// well.
constexpr uint8_t kInstances102[] = {0, 0, 1, 2, 3, 4}, kInstances106[] = {0, 0, 1, 0};

std::unique_ptr<EncodeSession> CreateHevc102Session(GpuDevice& device, uint32_t instance) {
    const auto engine = EncodeSession::FindEngine(device, instance);
    if (!device.Get<EncodeConfig>().hevcEnabled || !engine) return nullptr;
    return std::make_unique<Hevc102Session>(device, *engine);
}

std::unique_ptr<EncodeSession> CreateHevc106Session(GpuDevice& device, uint32_t instance) {
    if (!device.Get<Hevc106Config>().isEnabled) return nullptr;
    const EngineInstance engine{.packets = PacketEngine::Interface106,
                                .kind = EngineAfter(EngineKind::EncodingDecode, instance),
                                .instance = instance};
    return std::make_unique<Hevc106Session>(device, engine);
}

}  // namespace

constinit const CodecHandler::Interface kHevcInterface{
    .commands = kHevcCommands,
    .version = 0x100000,   // 16.0
    .propertyCount = 133,  // the last property is `kLongTermMode`, number 132
    .outputs = kOutputs102,
    .instances = kInstances102,
    // Applications may ask for any major version.
    .acceptsVersion = [](uint16_t, uint16_t minor) { return minor == 0; },
    .create = CreateHevc102Session,
    .codesHevc = true,
};

constinit const CodecHandler::Interface kDecodeEngineHevcInterface{
    .commands = std::span(kHevcCommands).first(kCommands106),
    .version = 0x40007,  // 4.7
    // Refuse no number: unknown properties get the status `Unknown` here, not `InvalidArgument`.
    .propertyCount = uint64_t{UINT32_MAX} + 1,
    .outputs = kOutputs106,
    .instances = kInstances106,
    .acceptsVersion = [](uint16_t major, uint16_t minor) { return minor == 0 || (major == 4 && minor == 7); },
    .create = CreateHevc106Session,
    .codesHevc = true,
    .tellsMinimumFirst = true,
};

}  // namespace mmd
