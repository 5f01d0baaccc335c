#include "encode/newer/commands/analysis_handler.h"

#include "encode/newer/settings/analysis_properties.h"
#include "encode/newer/settings/encode_config.h"
#include "module/device_base.h"
#include "services/traced.h"

namespace mmd {
namespace {

/// The commands in the order of their numbers, from 1 on.
constexpr auto kAnalysisCommands = [] {
    using enum PropertyCommand;
    return std::array{GetVersion, Create,      SetState,  GetProperty,    SetProperty, GetRange,
                      GetChoices, HasProperty, SetPreset, DescribeOutput, Run,         Destroy};
}();
constexpr uint32_t kAnalysisVersion = 0x10002;  // 1.2: the major version is in the upper half

/// Finds the engine to analyse with. If settings claim that the GPU has several generations of engines,
/// `FindEngine` prefers B, which can't analyse: then take C or D.
std::optional<EngineInstance> FindAnalysisEngine(GpuDevice& device) {
    std::optional<EngineInstance> engine = EncodeSession::FindEngine(device, 0);
    const auto& config = device.Get<EncodeConfig>();
    if (engine && config.generationC) {
        engine->packets = PacketEngine::GenerationC;
    } else if (engine && config.generationD) {
        engine->packets = PacketEngine::GenerationD;
    }
    return engine;
}

}  // namespace

AnalysisHandler::AnalysisHandler(GpuDevice& device)
    : PropertyHandler(kAnalysisCommands, kAnalysisVersion, AnalysisProperty::kCount), device_(device) {}

bool AnalysisHandler::AcceptsVersion(uint16_t major, uint16_t minor) const {
    return minor == 0 || (major == 1 && minor == 2);
}

std::unique_ptr<PropertyHandler::Client> AnalysisHandler::Create(Request) {
    const auto engine = FindAnalysisEngine(device_);
    if (!device_.Get<EncodeConfig>().canAnalyze || !engine)
        return TraceRefusal(TraceCategory::Encoders, nullptr);
    auto client = std::make_unique<AnalysisClient>();
    client->session = std::make_unique<AnalysisSession>(device_, *engine);
    if (client->session->Open() != Status::Ok) return TraceRefusal(TraceCategory::Encoders, nullptr);
    return client;
}

/// Executes a command that only this interface has: `SetPreset`, `DescribeOutput` or `Run`.
ClientStatus AnalysisHandler::Run(PropertyCommand number, Client& client, ClientRecord command) {
    auto& analysis = static_cast<AnalysisClient&>(client);
    switch (number) {
        case PropertyCommand::SetPreset:  // the only one is `kFast`: the engine's own values
            if (client.state != PropertyStateChange::kIdle) return ClientStatus::NotAllowed;
            if (command.Get(&PropertyPreset::preset) != PropertyPreset::kFast)
                return ClientStatus::InvalidArgument;
            analysis.session->RestoreDefaults();
            return ClientStatus::Ok;
        case PropertyCommand::DescribeOutput: return DescribeOutput(analysis, command);
        default:  // `Run`
            if (client.state != PropertyStateChange::kRunning) return ClientStatus::NotAllowed;
            return analysis.session->Run() == Status::Ok ? ClientStatus::Ok : ClientStatus::Failed;
    }
}

/// Writes the parts of the output buffer, and how many there are, to the application's addresses.
ClientStatus AnalysisHandler::DescribeOutput(const AnalysisClient& client, ClientRecord command) const {
    const ClientRecord out = command.Follow(&AnalysisDescription::parts);
    const ClientRecord count = command.Follow(&AnalysisDescription::count);
    if (!out || !count) return ClientStatus::InvalidArgument;
    if (client.state != PropertyStateChange::kRunning) return ClientStatus::Failed;
    std::array<AnalysisDescription::Part, 3> parts;
    const size_t found = client.session->DescribeOutput(parts);
    out.CopyFrom(std::as_bytes(std::span(parts).first(found)));
    count.Put(0, static_cast<uint32_t>(found));
    return ClientStatus::Ok;
}

}  // namespace mmd
