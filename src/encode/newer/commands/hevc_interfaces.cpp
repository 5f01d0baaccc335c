#include "encode/newer/commands/hevc_interfaces.h"

#include "encode/newer/hevc102_session.h"
#include "encode/newer/hevc106_session.h"
#include "encode/newer/settings/encode_config.h"
#include "encode/newer/settings/hevc106_config.h"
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
/// Interface 106 has only the first 16.
constexpr size_t kCommands106 = 16;

/// The output property `kOutputType`: a `HevcPictureType`, from 1 on.
uint64_t TypeOfPicture(const EncodeOutput& output) { return output.picture.code + 1; }

using Output = CodecHandler::OutputProperty;

constexpr auto kOutputs102 = WithCommonOutputs<Hevc102Property::kFirstOutput>(
    std::array{Output{Hevc102Property::kOutputKind, PropertyType::Unsigned,
                      [](const EncodeOutput& o) { return uint64_t{o.picture.type != 0 ? 2u : 1u}; }, true},
               Output{Hevc102Property::kOutputType, PropertyType::Unsigned, TypeOfPicture, true}});

constexpr auto kOutputs106 = [] {
    auto outputs = WithCommonOutputs<Hevc106Property::kFirstOutput>(
        std::array{Output{Hevc106Property::kOutputTime, PropertyType::Unsigned,
                          [](const EncodeOutput& o) { return uint64_t{o.encodeTime}; }},
                   Output{Hevc106Property::kOutputMode, PropertyType::Unsigned,
                          [](const EncodeOutput& o) { return uint64_t{o.mode ? 2u : 1u}; }, true}});
    // Through this interface, headers have the tag 1 as well, not 0.
    outputs[static_cast<size_t>(OutputProperty::Tag)].value = [](const EncodeOutput&) { return uint64_t{1}; };
    return outputs;
}();

/// The engine's instance for each value of `instance` in an application's request.
constexpr uint8_t kInstances102[] = {0, 0, 1, 2, 3, 4}, kInstances106[] = {0, 0, 1, 0};

std::unique_ptr<EncodeSession> CreateHevc102Session(GpuDevice& device, uint32_t instance) {
    const auto engine = EncodeSession::FindEngine(device, instance);
    if (!device.Get<EncodeConfig>().hevcEnabled || !engine) return nullptr;
    return std::make_unique<Hevc102Session>(device, *engine);
}

std::unique_ptr<EncodeSession> CreateHevc106Session(GpuDevice& device, uint32_t instance) {
    if (!device.Get<Hevc106Config>().isEnabled) return nullptr;
    const EncodeSession::EngineInstance engine{.packets = PacketEngine::Interface106,
                                               .kind = EngineBehind(EngineKind::EncodingDecode, instance),
                                               .instance = instance};
    return std::make_unique<Hevc106Session>(device, engine);
}

}  // namespace

constinit const CodecHandler::Interface kHevc102Interface{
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

constinit const CodecHandler::Interface kHevc106Interface{
    .commands = std::span(kHevcCommands).first(kCommands106),
    .version = 0x40007,                         // 4.7
    .propertyCount = uint64_t{UINT32_MAX} + 1,  // no limit: unknown properties get another status here
    .outputs = kOutputs106,
    .instances = kInstances106,
    .acceptsVersion = [](uint16_t major, uint16_t minor) { return minor == 0 || (major == 4 && minor == 7); },
    .create = CreateHevc106Session,
    .codesHevc = true,
    .tellsMinimumFirst = true,
};

}  // namespace mmd
