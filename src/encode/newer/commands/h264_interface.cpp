#include "encode/newer/commands/codec_handler.h"
#include "encode/newer/h264_session.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// The commands in the order of their numbers, from 1 on.
constexpr auto kH264Commands = [] {
    using enum PropertyCommand;
    return std::array{GetVersion, Create,      SetState,  GetProperty,  SetProperty,      GetRange,
                      GetChoices, HasProperty, SetPreset, Unsupported,  WriteSequenceSet, WritePictureSet,
                      Encode,     PollOutput,  Destroy,   SetUsability, QueryEngine,      CreateWithCallback};
}();
static_assert(kH264Commands[static_cast<size_t>(PropertyEncoderCommand::Encode) - 1] ==
                  PropertyCommand::Encode &&
              kH264Commands.size() == static_cast<size_t>(PropertyEncoderCommand::CreateWithNotice));

/// The value of the output property `kOutputKind`.
uint64_t KindOfPicture(const EncodeOutput& output) {
    enum Kind : uint64_t { kIdr = 0, kIntra = 1, kPredicted = 2 };
    if (output.picture.type != PictureKind::Intra) return kPredicted;
    const bool isIdr = output.picture.pictureTypeCode == 1;
    return isIdr ? kIdr : kIntra;
}

/// One of the two values that the engine may return with a picture; 0 if it hasn't.
uint64_t StatisticsWord(const EncodeOutput& output, size_t word) {
    return output.statistics ? (*output.statistics)[word] : 0;
}

using Output = CodecHandler::OutputProperty;

constexpr auto kH264Outputs = WithCommonOutputs<H264Property::kFirstOutput>(
    std::array{Output{H264Property::kOutputKind, PropertyType::Unsigned, KindOfPicture,
                      /*isAlwaysThere=*/true},
               Output{H264Property::kOutputHasStatistics, PropertyType::Flag,
                      [](const EncodeOutput& o) { return uint64_t{o.statistics.has_value()}; }},
               Output{H264Property::kOutputStatistics, PropertyType::Unsigned,
                      [](const EncodeOutput& o) { return StatisticsWord(o, 0); }},
               Output{H264Property::kOutputStatistics + 1, PropertyType::Unsigned,
                      [](const EncodeOutput& o) { return StatisticsWord(o, 1); }}});

/// The engine, counted from 0, for each value of `instance` in an application's request. Applications count
/// the engines from 1, and 0 also stands for the first one.
constexpr uint8_t kInstances[] = {0, 0, 1, 2};

std::unique_ptr<EncodeSession> CreateH264Session(GpuDevice& device, uint32_t instance) {
    const auto& config = device.Get<EncodeConfig>();
    const auto engine = EncodeSession::FindEngine(device, instance);
    if (!config.h264EncoderPresent || !engine) return nullptr;
    return std::make_unique<H264Session>(device, *engine);
}

}  // namespace

constinit const CodecHandler::Interface kH264Interface{
    .commands = kH264Commands,
    .version = 0x110000,   // 17.0
    .propertyCount = 133,  // the last property is `kLongTermMode`, number 132
    .outputs = kH264Outputs,
    .instances = kInstances,
    // Applications may ask for any major version.
    .acceptsVersion = [](uint16_t, uint16_t minor) { return minor == 0; },
    .create = CreateH264Session,
};

}  // namespace mmd
