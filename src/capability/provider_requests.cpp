#include "capability/provider_requests.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "capability/control_panel.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/provider_features.h"
#include "capability/quality_manager.h"
#include "mmd/vq_feature_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "services/bytes.h"

namespace mmd {
namespace {

using Bytes = std::span<std::byte>;

constexpr uint32_t kFailed = 0, kOk = 1, kBufferTooSmall = 3, kOutOfMemory = 4;

enum class Question : uint32_t { Supported = 1, WouldRun, WouldRunAnyway, Chosen, Settings, Register };

/// What a question brings along, and where its answer goes.
class Payload {
public:
    static constexpr size_t kSize = 44;

    explicit Payload(Bytes bytes) : bytes_(bytes) {}

    uint32_t Word(size_t index) const { return At<uint32_t>(bytes_, 4 * index); }
    uint32_t Capacity() const { return Word(7); }
    std::byte* Buffer() const { return At<std::byte*>(bytes_, 36); }
    void SetWritten(size_t count) { Put(bytes_, 32, static_cast<uint32_t>(count)); }
    template <typename Item>
    void Write(const std::vector<Item>& items) {
        if (!items.empty()) std::memcpy(Buffer(), items.data(), items.size() * sizeof(Item));
        SetWritten(items.size() * sizeof(Item));
    }

private:
    Bytes bytes_;
};

/// Provider's numbers name one feature more than those that a provider may answer for.
std::vector<FeatureTableEntry> ListModes(const FeatureModes& modes) {
    constexpr uint32_t kSuperResId = 29;
    std::vector<FeatureTableEntry> list;
    for (uint32_t id = 1; id <= kProviderFeatureCount; ++id) {
        const auto feature = id == kSuperResId ? VqFeature::SuperRes : FeatureOfProviderId(id);
        if (id == kPipelineWordId) {
            list.push_back({id, MapFeatureValueToProvider(id, modes.pipelineWord)});
        } else if (feature && modes.IsStated(*feature)) {
            list.push_back({id, MapFeatureValueToProvider(id, modes[*feature])});
        }
    }
    return list;
}

std::optional<FeatureModes> FindModes(Question question, const Payload& payload, GpuDevice& device) {
    QualityManager& manager = device.Adapter().Quality();
    std::optional<FeatureModes> modes;
    switch (question) {
        case Question::Supported:
            manager.WithEngine([&](CapabilityEngine& engine) { modes = engine.GetSupportedModes(); });
            return modes;
        case Question::Chosen:
            manager.WithEngine([&](CapabilityEngine& engine) {
                modes = engine.ReadUserModes(device.Adapter().FeatureTable().GetUserChoices());
            });
            return modes;
        default:
            break;
    }
    enum Word : size_t { kDeinterlacing, kWidth, kHeight, kIsInterlaced, kReserved, kIsStereo };
    if (payload.Word(kReserved) != 0) return {};
    const bool isInterlaced = payload.Word(kIsInterlaced) != 0;
    const DecisionInputs inputs{.main = {payload.Word(kWidth), payload.Word(kHeight), SurfaceFormat::NV12},
                                .isInterlaced = isInterlaced,
                                .deinterlaceMode = isInterlaced ? payload.Word(kDeinterlacing) : 0,
                                .isStereo = payload.Word(kIsStereo) != 0};
    return manager.TryOut(device, inputs, question == Question::WouldRunAnyway);
}

uint32_t TellModes(Question question, Payload& payload, GpuDevice& device) {
    constexpr uint32_t kNeeded = kProviderFeatureCount * sizeof(FeatureTableEntry);
    if (payload.Capacity() < kNeeded) {
        payload.SetWritten(kNeeded);
        return kBufferTooSmall;
    }
    payload.SetWritten(0);
    if (!payload.Buffer()) return kFailed;
    const auto modes = FindModes(question, payload, device);
    if (!modes) return kFailed;
    payload.Write(ListModes(*modes));
    return kOk;
}

/// A setting as providers know it.
struct ProviderSetting {
    enum Kind : uint32_t { kRange = 1, kChoice, kWholeRange, kSwitch };

    uint32_t group = 0;
    uint32_t item = 0;
    uint32_t kind = 0;
    uint32_t value = 0;
    uint32_t usual = 0;
    uint32_t minimum = 0;
    uint32_t maximum = 0;
    uint32_t step = 0;
};
static_assert(sizeof(ProviderSetting) == 32);

struct SettingName {
    uint32_t group;
    uint32_t item;
    uint32_t kind;
    bool isInRange = false;  ///< 0 isn't told apart from the least value
};
/// For the first rows of the control panel. Providers don't know the others.
constexpr SettingName kSettingNames[] = {
    {29, 44, 4}, {29, 45, 1}, {29, 46, 4},       {29, 47, 4}, {29, 48, 1}, {22, 0, 4},
    {22, 1, 1},  {22, 2, 1},  {22, 3, 1},        {22, 4, 2},  {22, 5, 4},  {22, 6, 4},
    {23, 7, 4},  {22, 10, 4}, {25, 8, 4},        {25, 9, 4},  {4, 23, 4},  {4, 24, 1, true},
    {2, 14, 4},  {2, 15, 4},  {2, 16, 1, true},  {18, 11, 4}, {18, 12, 4}, {18, 13, 1, true},
    {19, 17, 4}, {19, 18, 4}, {19, 19, 1, true}, {24, 41, 4}, {24, 42, 1}, {7, 25, 4},
    {9, 43, 4},  {1, 20, 4},  {1, 21, 2},        {3, 22, 4},  {0, 49, 4},  {0, 50, 4},
    {0, 51, 4},  {30, 26, 4}, {30, 27, 1},       {30, 28, 1}, {30, 29, 1}, {30, 30, 1},
    {30, 31, 1}, {30, 32, 1}, {30, 33, 1},       {30, 34, 1}, {30, 35, 1}, {30, 36, 1},
    {30, 37, 1}, {30, 38, 1}, {30, 39, 4},       {30, 40, 1}, {5, 52, 4},  {5, 53, 1}};

/// Colours that are stretched together have one value in all their rows.
float ValueOf(const ControlPanel::Row& row, const FeatureStrengths& strengths) {
    constexpr uint32_t kFirstColor = 38, kLastColor = 49, kAllColors = 51;
    if (row.number == kAllColors) return strengths.colorStretch[0].gain;
    if (row.number >= kFirstColor && row.number <= kLastColor) {
        const uint32_t place = row.number - kFirstColor;
        const auto& color = strengths.colorStretch[place / 2];
        return place % 2 == 0 ? color.gain : color.angle;
    }
    if (row.state.value == 0 && !kSettingNames[row.number].isInRange) return 0;
    return std::max(row.entry.minimum,
                    std::min(row.entry.maximum, row.state.value));  // which may be no number
}

/// Of the two rows about battery only one counts.
bool IsOn(const ControlPanel::Row& row, const UserChoices& choices) {
    constexpr uint32_t kAllOnBattery = 14, kSteadyOnBattery = 15;
    using enum UserChoices::BatteryMode;
    if (row.number == kAllOnBattery) return choices.batteryMode == All;
    if (row.number == kSteadyOnBattery) return choices.batteryMode == StabilizationOnly;
    return row.state.enabled != 0;
}

ProviderSetting Describe(const ControlPanel::Row& row, const UserChoices& choices,
                         const FeatureStrengths& strengths) {
    using enum ProviderSetting::Kind;
    const FeatureEntry& entry = row.entry;
    const auto whole = [](float value) { return static_cast<uint32_t>(static_cast<int32_t>(value)); };
    ProviderSetting setting;
    switch (static_cast<VqValueType>(entry.flags >> FeatureEntry::kValueType & 0x1F)) {
        case VqValueType::Switch:
            setting.kind = kSwitch;
            setting.value = IsOn(row, choices);
            setting.usual = entry.isOnByDefault;
            setting.maximum = 1;
            return setting;
        case VqValueType::Choice:
            setting.kind = kChoice;
            setting.value = row.state.choice;
            setting.usual = entry.choice;
            setting.maximum = static_cast<uint32_t>(std::popcount(entry.choices));
            return setting;
        case VqValueType::Level:
            setting.kind = kWholeRange;
            setting.value = row.state.level;
            break;
        case VqValueType::Strength:
            setting.kind = kRange;
            setting.value = std::bit_cast<uint32_t>(ValueOf(row, strengths));
            break;
    }
    setting.usual = whole(entry.value);
    setting.minimum = whole(entry.minimum);
    setting.maximum = whole(entry.maximum);
    setting.step = whole(entry.step);
    return setting;
}

uint32_t TellSettings(Payload& payload, const ControlPanel& table) {
    const std::vector<ControlPanel::Row> rows = table.GetRows();
    payload.SetWritten(0);
    if (payload.Capacity() / sizeof(ProviderSetting) < rows.size()) {
        payload.SetWritten(rows.size() * sizeof(ProviderSetting));
        return kBufferTooSmall;
    }
    if (rows.empty()) return kOk;
    if (!payload.Buffer()) return kFailed;
    const UserChoices choices = table.GetUserChoices();
    const FeatureStrengths strengths = table.GetStrengths();
    std::vector<ProviderSetting> settings;
    for (const ControlPanel::Row& row : rows) {
        const bool isOffered = (row.entry.flags & FeatureEntry::kOffered) == FeatureEntry::kOffered;
        if (!isOffered || row.number >= std::size(kSettingNames)) continue;
        const SettingName& name = kSettingNames[row.number];
        ProviderSetting setting = Describe(row, choices, strengths);
        if (setting.kind != name.kind) continue;
        setting.group = name.group;
        setting.item = name.item;
        settings.push_back(setting);
    }
    payload.Write(settings);
    return kOk;
}

uint32_t RegisterTable(Bytes payload, const GpuDevice& device, uint32_t frontend) {
    ProcessState::Get()->capabilityProvider.Register({.type = ProviderType::Table,
                                                      .context = At<void*>(payload, 8),
                                                      .tableCallback = At<FeatureTableCallback>(payload, 0)});
    Put(payload, 16, frontend);
    Put(payload, 20, device.SerialNumber());
    return kOk;
}

uint32_t Answer(Bytes record, GpuDevice& device, uint32_t frontend) try {
    constexpr size_t kRegistration = 24;
    const auto question = static_cast<Question>(At<uint32_t>(record, 12));
    const auto size = At<uint32_t>(record, 16);
    auto* const memory = At<std::byte*>(record, 20);
    if (!memory) return kFailed;
    if (question == Question::Register)
        return size >= kRegistration ? RegisterTable({memory, size}, device, frontend) : kFailed;
    if (question < Question::Supported || question > Question::Register || size < Payload::kSize)
        return kFailed;
    Payload payload({memory, size});
    return question == Question::Settings ? TellSettings(payload, device.Adapter().FeatureTable())
                                          : TellModes(question, payload, device);
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

}  // namespace

uint32_t HandleCapabilityProviderRequest(void* record, GpuDevice& device, uint32_t frontend) try {
    constexpr uint32_t kHeader = 12, kCallbackRecord = 28, kQuestionRecord = 32;
    if (!record) return kFailed;
    uint32_t size = 0;
    std::memcpy(&size, record, sizeof(size));
    if (size < kHeader) return kFailed;
    const Bytes bytes(static_cast<std::byte*>(record), size);
    const auto type = static_cast<ProviderType>(At<uint32_t>(bytes, 4));
    if (type == ProviderType::Callback && size >= kCallbackRecord) {
        ProcessState::Get()->capabilityProvider.Register(
            {.type = type, .context = At<void*>(bytes, 20), .callback = At<CapabilityCallback>(bytes, 12)});
        return kOk;
    }
    if (type != ProviderType::Table || size < kQuestionRecord) return kFailed;
    const uint32_t status = Answer(bytes, device, frontend);
    const bool lacksMemory = status == kBufferTooSmall || status == kOutOfMemory;
    Put(bytes, 28, status == kOk ? 0 : lacksMemory ? -2 : -1);
    return status;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

}  // namespace mmd
