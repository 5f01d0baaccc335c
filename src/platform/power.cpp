#include "platform/power.h"

#include <array>
#include <deque>

#include "platform/callback_thread.h"
#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

namespace {

constexpr Guid kPowerSource{0x5D3E9A59, 0xE9D5, 0x4B00, {0xA6, 0xBD, 0xFF, 0x34, 0xFF, 0x51, 0x65, 0x48}};
constexpr Guid kBatteryPercent{0xA7AD8041, 0xB45A, 0x4CAE, {0x87, 0xA3, 0xEE, 0xCB, 0xB4, 0x68, 0xA9, 0xE1}};
constexpr Guid kSchemePersonality{
    0x245D8541, 0x3943, 0x4422, {0xB0, 0x25, 0x13, 0xA7, 0x84, 0xF6, 0x79, 0xB7}};
constexpr Guid kVideoPlayback{0x34C7B99F, 0x9A6D, 0x4B3C, {0x8D, 0xC7, 0xB6, 0x69, 0x3B, 0x78, 0xCE, 0xF4}};

/// What notifications of the video-playback setting carry, by the index that power schemes hold for it:
/// quality, balanced, power saving.
constexpr std::array<Guid, 3> kVideoPlaybackLevels{{
    {0x5C67A112, 0xA4C9, 0x483F, {0xB4, 0xA7, 0x1D, 0x47, 0x3B, 0xEC, 0xAF, 0xDC}},
    {0x651288E5, 0xA7ED, 0x4076, {0xA9, 0x6B, 0x6C, 0xC6, 0x2D, 0x84, 0x8F, 0xE1}},
    {0x16260968, 0xC914, 0x4AA1, {0x87, 0x36, 0xB7, 0xA6, 0xF3, 0xC5, 0xAE, 0x9B}},
}};

using NoticeData = std::vector<std::byte>;

template <class Value>
NoticeData DataOf(const Value& value) {
    const auto bytes = std::as_bytes(std::span(&value, 1));
    return {bytes.begin(), bytes.end()};
}

/// What the system would report for a setting now; nothing when the machine doesn't know.
std::optional<NoticeData> PresentValue(const Guid& setting) {
    const MachineInForce machine;
    const auto [acLine, batteryPercent] = machine->power;
    if (setting == kPowerSource) {
        if (acLine > 1) return {};
        return DataOf<uint32_t>(acLine == 1 ? 0 : 1);
    }
    if (setting == kBatteryPercent) {
        if (batteryPercent > 100) return {};
        return DataOf<uint32_t>(batteryPercent);
    }
    if (setting == kSchemePersonality) return DataOf(machine->scheme);

    const std::optional<uint32_t> index = SchemeValue(machine->scheme, {}, setting, acLine != 0);
    if (!index) return {};
    if (setting != kVideoPlayback) return DataOf(*index);
    if (*index >= kVideoPlaybackLevels.size()) return {};
    return DataOf(kVideoPlaybackLevels[*index]);
}

}  // namespace

/// What one subscriber has yet to be told.
struct PowerNotices : CallbackEntry, std::enable_shared_from_this<PowerNotices> {
    PowerNotices(const Guid& guid, PowerSubscription::Callback call)
        : CallbackEntry([this] { Deliver(); }), setting(guid), subscriber(std::move(call)) {}

    bool Add(NoticeData data) {
        pending.push_back(std::move(data));
        return powerThread.Arm(shared_from_this(), 0);
    }
    void Deliver();

    const Guid setting;
    const PowerSubscription::Callback subscriber;
    std::deque<NoticeData> pending;
    PowerNotices* next = nullptr;
};

namespace {

constinit Mutex noticesMutex;  // guards the list of subscribers and what is pending
constinit PowerNotices* firstNotices = nullptr;

}  // namespace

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

std::optional<uint32_t> SchemeValue(const Guid& scheme, const Guid& /*subgroup*/, const Guid& setting,
                                    bool onAc) {
    return OrNothing([&]() -> std::optional<uint32_t> {
        const MachineInForce machine;
        const auto found = machine->schemeValues.find(setting);
        if (scheme != machine->scheme || found == machine->schemeValues.end()) return {};
        return onAc ? found->second.first : found->second.second;
    });
}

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
