#include "platform/power.h"

#include <deque>

#include "platform/callback_thread.h"
#include "platform/machine.h"
#include "platform/no_throw.h"
#include "platform/power_settings.h"

namespace mmd::platform {

namespace {

using namespace power_setting;
using NoticeData = std::vector<std::byte>;

template <class Value>
NoticeData DataOf(const Value& value) {
    const auto bytes = std::as_bytes(std::span(&value, 1));
    return {bytes.begin(), bytes.end()};
}

/// Returns the data with which the system would report a setting's current value, or nothing if the machine's
/// description doesn't contain it.
std::optional<NoticeData> PresentValue(const Guid& setting) {
    const MachineInForce machine;
    const auto [acLine, batteryPercent] = machine->power;
    if (setting == kPowerSource) {
        if (acLine > 1) return {};                     // unknown
        return DataOf<uint32_t>(acLine == 1 ? 0 : 1);  // notices have 0 for mains
    }
    if (setting == kBatteryPercent) {
        if (batteryPercent > 100) return {};  // unknown
        return DataOf<uint32_t>(batteryPercent);
    }
    if (setting == kSchemePersonality) return DataOf(machine->scheme);

    // `SchemeValue` locks the description again, which its recursive lock allows. An unknown power source
    // counts as mains, as in `PowerServices`.
    const std::optional<uint32_t> index = SchemeValue(machine->scheme, /*subgroup=*/{}, setting, acLine != 0);
    if (!index) return {};
    if (setting != kVideoPlayback) return DataOf(*index);
    // Notices about video playback contain a GUID for the level, not its index.
    if (*index >= kVideoPlaybackLevels.size()) return {};
    return DataOf(kVideoPlaybackLevels[*index]);
}

}  // namespace

/// The notices that a subscriber hasn't got yet.
struct PowerNotices : CallbackEntry, std::enable_shared_from_this<PowerNotices> {
    PowerNotices(const Guid& guid, PowerSubscription::Callback call)
        : CallbackEntry([this] { Deliver(); }), setting(guid), subscriber(std::move(call)) {}

    /// Queues a notice, and has the thread call the subscriber.
    bool Add(NoticeData data) {
        pending.push_back(std::move(data));
        return powerThread.Arm(shared_from_this(), /*due=*/0);  // at once
    }
    void Deliver();

    const Guid setting;
    const PowerSubscription::Callback subscriber;
    std::deque<NoticeData> pending;  ///< oldest first
    PowerNotices* next = nullptr;    ///< those of the next subscriber in the list
};

namespace {

constinit Mutex noticesMutex;  // guards the list of subscribers, and their pending notices
constinit PowerNotices* firstNotices = nullptr;

}  // namespace

/// Calls the subscriber for each notice, without the lock.
void PowerNotices::Deliver() {
    for (;;) {
        std::unique_lock lock(noticesMutex);
        if (pending.empty()) return;
        const NoticeData data = std::move(pending.front());
        pending.pop_front();
        lock.unlock();
        subscriber(setting, data);
    }
}

PowerStatus CurrentPower() {
    return OrNothing([] { return MachineInForce()->power; });
}

std::optional<Guid> ActiveScheme() {
    const Guid scheme = OrNothing([] { return MachineInForce()->scheme; });
    if (scheme == Guid{}) return {};
    return scheme;
}

/// The machine's description has values for its current scheme only.
std::optional<uint32_t> SchemeValue(const Guid& scheme, const Guid& /*subgroup*/, const Guid& setting,
                                    bool onAc) {
    return OrNothing([&]() -> std::optional<uint32_t> {
        const MachineInForce machine;
        const auto found = machine->schemeValues.find(setting);
        if (scheme != machine->scheme || found == machine->schemeValues.end()) return {};
        return onAc ? found->second.first : found->second.second;
    });
}

/// Adds the subscriber to the list, and queues a notice with the current value.
std::unique_ptr<PowerSubscription> PowerSubscription::Open(const Guid& setting, Callback callback) {
    return OrNothing([&]() -> std::unique_ptr<PowerSubscription> {
        auto notices = std::make_shared<PowerNotices>(setting, std::move(callback));
        std::unique_ptr<PowerSubscription> subscription(new PowerSubscription(notices));
        const std::scoped_lock lock(noticesMutex);
        notices->next = std::exchange(firstNotices, notices.get());
        if (std::optional<NoticeData> present = PresentValue(setting)) {
            if (!notices->Add(std::move(*present))) return {};
        }
        return subscription;
    });
}

/// Removes the subscriber from the list, and waits for its callback.
PowerSubscription::~PowerSubscription() {
    std::unique_lock lock(noticesMutex);
    PowerNotices** place = &firstNotices;
    while (*place && *place != notices_.get()) place = &(*place)->next;
    if (*place) *place = notices_->next;
    notices_->pending.clear();
    lock.unlock();
    powerThread.Remove(notices_.get());
}

void ScopedMachine::ChangePower(const Guid& setting, std::vector<std::byte> data) {
    OrNothing([&] {
        const std::scoped_lock lock(noticesMutex);
        for (PowerNotices* notices = firstNotices; notices; notices = notices->next) {
            if (notices->setting == setting) notices->Add(data);
        }
    });
    powerThread.Settle();
}

}  // namespace mmd::platform
