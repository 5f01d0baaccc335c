#include "capability/provider_requests.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "capability/control_panel.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/features/vq_rows.h"
#include "capability/provider_features.h"
#include "capability/quality_manager.h"
#include "capability/try_outs.h"
#include "mmd/vq_feature_records.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "services/bytes.h"

namespace mmd {
namespace {

using Bytes = std::span<std::byte>;

// An external program asks a question with a `CapabilityRequest`, which points to a `CapabilityDetails` with
// its arguments and the address of a buffer for the answer. All of that is the program's, and unaligned.

/// What the request returns.
constexpr uint32_t kFailed = 0, kOk = 1, kBufferTooSmall = 3, kOutOfMemory = 4;

/// Accesses the `CapabilityDetails` of a request.
class Details {
public:
    explicit Details(Bytes bytes) : asked(At<CapabilityDetails>(bytes, 0)), bytes_(bytes) {}

    /// The program's buffer.
    std::byte* Answer() const { return At<std::byte*>(bytes_, offsetof(CapabilityDetails, answer)); }
    /// Sets how many bytes the answer has, or would have if the buffer is too small.
    void SetWritten(size_t count) {
        Put(bytes_, offsetof(CapabilityDetails, written), static_cast<uint32_t>(count));
    }
    template <typename Item>
    void Write(const std::vector<Item>& items) {
        if (!items.empty()) std::memcpy(Answer(), items.data(), items.size() * sizeof(Item));
        SetWritten(items.size() * sizeof(Item));
    }

    const CapabilityDetails asked;

private:
    const Bytes bytes_;
};

/// Lists the modes of all features that providers know, by the provider's numbers.
std::vector<FeatureTableEntry> ListModes(const FeatureModes& modes) {
    constexpr uint32_t kSuperResId = 29;  // is only listed: a provider can't change this feature
    std::vector<FeatureTableEntry> list;
    for (uint32_t id = 1; id <= kProviderFeatureCount; ++id) {
        const auto feature = id == kSuperResId ? VqFeature::SuperRes : FeatureOfProviderId(id);
        if (id == kUsableId) {
            list.push_back({id, MapFeatureValueToProvider(id, modes.suitability)});
        } else if (feature && modes.IsSet(*feature)) {
            list.push_back({id, MapFeatureValueToProvider(id, modes[*feature])});
        }
    }
    return list;
}

/// Finds the modes that a question asks for: the supported ones, those that the user has chosen, or those
/// that would run for the video that `video` describes. Empty without an engine, or if the video isn't valid.
std::optional<FeatureModes> FindModes(CapabilityQuestion question, const CapabilityDetails& video,
                                      GpuDevice& device) {
    QualityManager& manager = QualityOf(device);
    std::optional<FeatureModes> modes;
    switch (question) {
        case CapabilityQuestion::Supported:
            manager.WithEngine([&](CapabilityEngine& engine) { modes = engine.GetSupportedModes(); });
            return modes;
        case CapabilityQuestion::Chosen:
            manager.WithEngine([&](CapabilityEngine& engine) {
                modes = engine.ReadUserModes(PanelOf(device).GetUserChoices());
            });
            return modes;
        default: break;
    }
    if (video.reserved16 != 0) return {};  // programs have to leave it 0
    const bool isInterlaced = video.isInterlaced != 0;
    const DecisionInputs inputs{.main = {video.width, video.height, SurfaceFormat::NV12},
                                .isInterlaced = isInterlaced,
                                .deinterlaceMode = isInterlaced ? video.deinterlacing : 0,
                                .isStereo = video.isStereo != 0};
    // "Anyway": even if the GPU may be too slow.
    return TryStreams(device, inputs, /*overridesModel=*/question == CapabilityQuestion::WouldRunAnyway);
}

/// Answers a question about modes with a list of them.
uint32_t AnswerWithModes(CapabilityQuestion question, Details& details, GpuDevice& device) {
    constexpr uint32_t kNeeded = kProviderFeatureCount * sizeof(FeatureTableEntry);
    if (details.asked.room < kNeeded) {
        details.SetWritten(kNeeded);
        return kBufferTooSmall;
    }
    details.SetWritten(0);
    if (!details.Answer()) return kFailed;
    const auto modes = FindModes(question, details.asked, device);
    if (!modes) return kFailed;
    details.Write(ListModes(*modes));
    return kOk;
}

/// Sets the provider's numbers for a row and its feature. False if providers don't know the row.
bool SetNumbers(VqRow row, ProviderSetting& setting) {
    using enum VqRow;
    /// The rows of a feature, from `first` to the row before the next entry's. They have consecutive numbers.
    struct KnownRows {
        VqRow first;
        uint32_t group;  ///< the provider's number of the feature; 25: features on battery, 0: permissions
        uint32_t firstItem;
    };
    static constexpr KnownRows kRows[] = {
        {SuperResolution, 29, 44}, {CameraShake, 22, 0},     {CS2MvDect, 23, 7},
        {CS2MVStatus, 22, 10},     {BSAllFeatures, 25, 8},   {EdgeEnhancement, 4, 23},
        {DeNoise, 2, 14},          {MosquitoNoise, 18, 11},  {DeBlocking, 19, 17},
        {FalseContour, 24, 41},    {DynamicContrast, 7, 25}, {UpscaleArtifact, 9, 43},
        {DeintAutoDetect, 1, 20},  {DeintPullDown, 3, 22},   {EnforceSmooth, 0, 49},
        {ColorStretchAdv, 30, 26}, {ColorVibrance, 5, 52}};
    if (row > CVStrength) return false;
    const KnownRows& known = *(std::ranges::upper_bound(kRows, row, {}, &KnownRows::first) - 1);
    setting.group = known.group;
    setting.item = known.firstItem + static_cast<uint32_t>(row) - static_cast<uint32_t>(known.first);
    return true;
}

/// The value of a slider, within its range. Those of the six hue ranges come from `strengths`, because the
/// panel may show a single slider for all of them.
float ValueOf(const ControlPanel::Row& row, const FeatureStrengths& strengths) {
    using enum VqRow;
    const auto number = static_cast<VqRow>(row.number);
    if (number == ColStretchGain) return strengths.colorStretch[0].gain;  // it sets the gain of all ranges
    if (number >= ColStretchGain1 && number <= ColStretchAngl6) {
        const uint32_t index = row.number - static_cast<uint32_t>(ColStretchGain1);
        const auto& color = strengths.colorStretch[index / 2];
        return index % 2 == 0 ? color.gain : color.angle;
    }
    // Providers get these strengths raised to the minimum, but a 0 of others as it is.
    const bool isRaised =
        number == EEStrength || number == DNStrength || number == MNRStrength || number == DBStrength;
    if (row.state.value == 0 && !isRaised) return 0;
    // Unlike `clamp`, this also gives a valid result if the value isn't a number.
    return std::max(row.entry.minimum, std::min(row.entry.maximum, row.state.value));
}

/// Whether a switch is on. Of the two switches for features on battery, only one can be.
bool IsOn(const ControlPanel::Row& row, const UserChoices& choices) {
    using enum UserChoices::BatteryMode;
    const auto number = static_cast<VqRow>(row.number);
    if (number == VqRow::BSAllFeatures) return choices.batteryMode == All;
    if (number == VqRow::BSQuorlVidOnly) return choices.batteryMode == StabilizationOnly;
    return row.state.enabled != 0;
}

/// Describes a row's type, value and range for a provider, which reads the value of a `kRange` as a float,
/// but its range as whole numbers. `SetNumbers` adds group and item.
ProviderSetting Describe(const ControlPanel::Row& row, const UserChoices& choices,
                         const FeatureStrengths& strengths) {
    using enum ProviderSetting::Kind;
    const FeatureEntry& entry = row.entry;
    const auto whole = [](float value) { return static_cast<uint32_t>(static_cast<int32_t>(value)); };
    ProviderSetting setting;
    constexpr uint32_t kTypeMask = (1 << (FeatureEntry::kLastAttribute - FeatureEntry::kValueType)) - 1;
    switch (static_cast<VqValueType>(entry.flags >> FeatureEntry::kValueType & kTypeMask)) {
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

/// Answers with the rows that the control panel offers.
uint32_t AnswerWithSettings(Details& details, const ControlPanel& panel) {
    const std::vector<ControlPanel::Row> rows = panel.GetRows();
    details.SetWritten(0);
    if (details.asked.room / sizeof(ProviderSetting) < rows.size()) {
        details.SetWritten(rows.size() * sizeof(ProviderSetting));
        return kBufferTooSmall;
    }
    if (rows.empty()) return kOk;
    if (!details.Answer()) return kFailed;
    const UserChoices choices = panel.GetUserChoices();
    const FeatureStrengths strengths = panel.GetStrengths();
    std::vector<ProviderSetting> settings;
    for (const ControlPanel::Row& row : rows) {
        if ((row.entry.flags & FeatureEntry::kOffered) != FeatureEntry::kOffered) continue;
        ProviderSetting setting = Describe(row, choices, strengths);
        if (SetNumbers(static_cast<VqRow>(row.number), setting)) settings.push_back(setting);
    }
    details.Write(settings);
    return kOk;
}

/// Registers the program as a provider with a table, and writes the serial numbers of device and video
/// processor, by which it will recognise them in notices, into its record.
uint32_t RegisterProviderTable(Bytes record, const GpuDevice& device, uint32_t processor) {
    using Registration = FeatureTableRegistration;
    ProcessState::Get()->capabilityProvider.Register(
        {.type = ProviderType::Table,
         .context = At<void*>(record, offsetof(Registration, context)),
         .tableCallback = At<FeatureTableCallback>(record, offsetof(Registration, callback))});
    Put(record, offsetof(Registration, processor), processor);
    Put(record, offsetof(Registration, device), device.SerialNumber());
    return kOk;
}

/// Answers the question of a `CapabilityRequest`.
uint32_t Answer(Bytes record, GpuDevice& device, uint32_t processor) try {
    using enum CapabilityQuestion;
    const auto request = At<CapabilityRequest>(record, 0);
    auto* const memory = At<std::byte*>(record, offsetof(CapabilityRequest, details));
    if (!memory) return kFailed;
    const Bytes bytes(memory, request.detailSize);
    if (request.question == RegisterTable)
        return bytes.size() >= sizeof(FeatureTableRegistration)
                   ? RegisterProviderTable(bytes, device, processor)
                   : kFailed;
    if (request.question < Supported || request.question > RegisterTable ||
        bytes.size() < sizeof(CapabilityDetails))
        return kFailed;
    Details details(bytes);
    return request.question == Settings ? AnswerWithSettings(details, PanelOf(device))
                                        : AnswerWithModes(request.question, details, device);
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

}  // namespace

/// Registers an external program as the capability provider, or answers its question. The record begins with
/// its size and its type: `Callback` registers one, `Table` is for all questions, also those that concern no
/// table. The program finds the outcome of a question in its record; the front ends get the returned status.
uint32_t HandleCapabilityProviderRequest(void* record, GpuDevice& device, uint32_t processor) try {
    using CallbackRequest = CapabilityCallbackRequest;
    constexpr uint32_t kHeader = offsetof(CallbackRequest, callback);
    if (!record) return kFailed;
    uint32_t size = 0;
    std::memcpy(&size, record, sizeof(size));
    if (size < kHeader) return kFailed;
    const Bytes bytes(static_cast<std::byte*>(record), size);
    const auto type = At<ProviderType>(bytes, offsetof(CallbackRequest, type));
    if (type == ProviderType::Callback && size >= sizeof(CallbackRequest)) {
        ProcessState::Get()->capabilityProvider.Register(
            {.type = type,
             .context = At<void*>(bytes, offsetof(CallbackRequest, context)),
             .callback = At<CapabilityCallback>(bytes, offsetof(CallbackRequest, callback))});
        return kOk;
    }
    if (type != ProviderType::Table || size < sizeof(CapabilityRequest)) return kFailed;
    const uint32_t status = Answer(bytes, device, processor);
    const bool lacksMemory = status == kBufferTooSmall || status == kOutOfMemory;
    Put(bytes, offsetof(CapabilityRequest, result), status == kOk ? 0 : lacksMemory ? -2 : -1);
    return status;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

}  // namespace mmd
