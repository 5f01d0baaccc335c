#include "capability/features/listed_panel.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "capability/quality_manager.h"
#include "capability/sysinfo/tuning.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/object_registry.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Makes a message about the panel's rows (switches and sliders): a list after a header with its `count`.
template <typename Item>
std::vector<std::byte> BlockOf(std::span<const Item> items, uint32_t VqListHeader::*count) {
    std::vector<std::byte> block(VqEscapes::kHeader + items.size_bytes());
    VqListHeader header;
    // Both fields have the size of all that follows the first one, as drivers expect it.
    header.size = header.listSize = static_cast<uint32_t>(block.size() - sizeof(header.size));
    header.*count = static_cast<uint32_t>(items.size());
    Put(block, 0, header);
    std::ranges::copy(std::as_bytes(items), block.begin() + VqEscapes::kHeader);
    return block;
}

bool Send(GpuDevice& device, uint32_t code, std::span<const std::byte> block) {
    VqListHeader answer;
    return device.Escape(code, block, std::as_writable_bytes(std::span(&answer, 1))) == 0;
}

}  // namespace

Status ListedPanel::Build(AdapterCore& adapter) {
    const std::scoped_lock lock(work_);
    adapter_ = &adapter;
    Renew();
    return Status::Ok;
}

std::vector<ControlPanel::Row> ListedPanel::GetRows() const {
    const std::scoped_lock lock(work_);
    std::vector<Row> rows;
    for (size_t i = 0; i < rows_.Entries().size(); ++i) {
        const auto row = static_cast<VqRow>(static_cast<size_t>(rows_.First()) + i);
        rows.push_back({static_cast<uint32_t>(row), rows_.EntryOf(row), rows_.StateOf(row)});
    }
    return rows;
}

/// Makes the answers for the rest of the library anew, after a change of the rows or the profile.
void ListedPanel::Renew() {
    Answers answers = MakeAnswers(profile_);
    Tune(answers.choices, adapter_->Tweaks());
    const std::scoped_lock lock(answersLock_);
    answers_ = answers;
}

/// Converts the user's gamma, 50 to 350 percent, to 0 to 1.
float ListedPanel::GetGammaStrength() const {
    constexpr float kWeakest = 50, kRange = 300;
    const float gamma = Read(&Answers::strengths).staticGamma;
    if (gamma == 0) return 0;
    if (gamma < kWeakest || gamma > kWeakest + kRange) TraceFailure(TraceCategory::FeatureTables);
    return (gamma - kWeakest) / kRange;
}

/// Reads the user's choice for each row from the driver, which answers in any order, also with unknown rows.
bool ListedPanel::ReadFeatureStates(GpuDevice& device) {
    const std::scoped_lock lock(work_);
    const std::span<FeatureState> states = rows_.States();
    const VqListHeader request;
    // The buffer for the answer has the answer's layout. The driver replaces the states in it.
    std::vector<std::byte> answer = BlockOf(std::span<const FeatureState>(states), &VqListHeader::count);
    const bool isRefused =
        device.Escape(VqEscapes::kStates, std::as_bytes(std::span(&request, 1)), answer) != 0;
    unread_ = isRefused ? Unread::Refused : Unread::Nothing;
    if (isRefused) return false;

    const size_t count = std::min<size_t>(At<VqListHeader>(answer, 0).count, states.size());
    for (size_t i = 0; i < count; ++i) {
        const auto read = At<FeatureState>(answer, VqEscapes::kHeader + i * sizeof(FeatureState));
        const auto state = std::ranges::find(states, read.name, &FeatureState::name);
        if (state != states.end()) *state = read;
    }
    OnStatesRead(device);
    Renew();
    return true;
}

/// Loads the application's profile, the user's settings for this application alone, if such profiles are on:
/// that is the row `CQSupport`. If loading fails, the last profile stays.
Status ListedPanel::ReloadProfile(GpuDevice& device) {
    const std::scoped_lock lock(work_);
    Status status = Status::Ok;
    if (rows_.IsEnabled(VqRow::CQSupport)) {
        status = LoadProfile(device);
    } else {
        profile_.clear();
    }
    Renew();
    return status;
}

/// Loads the application's profile. For browsers, the rows `CQProcess0` to `CQProcess4` have the ids of
/// processes that play their media, and `CQProfile0` to `CQProfile4` the numbers of the profiles.
Status ListedPanel::LoadProfile(GpuDevice& device) {
    constexpr size_t kProcesses = 5;
    std::array<AppDetector::ProcessProfile, kProcesses> processes;
    for (size_t i = 0; i < processes.size(); ++i) {
        const auto levelOf = [&](VqRow first) {
            const auto row = static_cast<VqRow>(static_cast<size_t>(first) + i);
            return static_cast<int32_t>(rows_.StateOf(row).level);
        };
        processes[i] = {levelOf(VqRow::CQProcess0), levelOf(VqRow::CQProfile0)};
    }
    auto& application = device.Get<AppDetector>();
    auto profile = application.LoadProfile(processes);
    if (!profile) return Status::Failed;
    profile_ = std::move(*profile);
    application.NotifyIfFetched();
    return Status::Ok;
}

/// Loads the application's own choices, and has the capability engine decide by them.
void ListedPanel::FollowApplication(GpuDevice& device) {
    {
        const std::scoped_lock lock(work_);
        if (!rows_.IsEnabled(VqRow::CQSupport)) return;
    }
    if (ReloadProfile(device) != Status::Ok || PublishFeatures(device) != Status::Ok) return;
    adapter_->Quality().OnUserChoices(device);
}

bool ListedPanel::SendState(GpuDevice& device, VqRow row) {
    return Send(device, VqEscapes::kSetState,
                BlockOf(std::span<const FeatureState>(&rows_.StateOf(row), 1), &VqListHeader::count));
}

/// Finds out which rows can be offered, and sends them to the driver; with a profile, only if `isForced`.
Status ListedPanel::Publish(GpuDevice& device, bool isForced) {
    const std::scoped_lock lock(work_);
    if (unread_ == Unread::Due) {
        ReadFeatureStates(device);
    } else if (unread_ == Unread::Refused) {
        // This call is for the event whose question the driver has refused. Only the next event asks again.
        unread_ = Unread::Due;
    }
    // The answers change first, so that they are right even if the driver refuses the rows.
    rows_.BeginOffer();
    Offer();
    Renew();

    // While the application has a profile, the panel keeps the rows that it shows.
    if (!profile_.empty() && !isForced) return Status::Ok;
    const std::span<const FeatureEntry> entries = rows_.Entries();
    std::vector<VqName> names(entries.size());
    std::ranges::transform(entries, names.begin(), &FeatureEntry::name);
    const bool isSent =
        Send(device, VqEscapes::kNames, BlockOf(std::span<const VqName>(names), &VqListHeader::count)) &&
        Send(device, VqEscapes::kEntries, BlockOf(entries, &VqListHeader::entryCount));
    return isSent ? Status::Ok : Status::Failed;
}

/// Sends the rows that the panel offers to the driver.
Status ListedPanel::PublishFeatures(GpuDevice& device) {
    Status status = Status::Failed;
    // Locks the engine before `work_`, in the same order as when the engine calls `ReportCapabilities`.
    adapter_->Quality().WithEngine([&](CapabilityEngine&) { status = Publish(device, /*isForced=*/false); });
    return status;
}

/// Sends the rows after a decision of the engine: with a profile, only to the simple panel.
Status ListedPanel::ReportCapabilities(GpuDevice& device) { return Publish(device, !IsDetailed()); }

/// Publishes whether the device's videos may be shown on the underlay, a display plane below the desktop.
void ListedPanel::AnnounceUnderlayState(GpuDevice& device) {
    enum State : uint32_t { kForUnderlay = 1, kNotForUnderlay = 2 };
    ObjectRegistry* const registry = ObjectRegistry::Get();
    if (!registry || !adapter_->Info().IsUnderlaySupported(device)) return;
    const bool isPossible = adapter_->Quality().IsUnderlayPossible(device).value_or(false);
    RegistryNotice notice{.kind = NoticeKind::UnderlayChange,
                          .device = &device,
                          .value = isPossible ? kForUnderlay : kNotForUnderlay};
    registry->Publish(notice);
}

}  // namespace mmd
