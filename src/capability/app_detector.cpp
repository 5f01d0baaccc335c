#include "capability/app_detector.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "mmd/video_profile_records.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/process.h"
#include "platform/text.h"
#include "services/bytes.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr std::string_view kBrowser = "iexplore.exe";

/// Compares file names, ignoring the case of ASCII letters.
bool IsSameName(std::string_view a, std::string_view b) {
    const auto lower = [](char letter) {
        return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
    };
    return std::ranges::equal(a, b, {}, lower, lower);
}

/// Writes as much of the string as fits. The field must be all 0, so that it ends with one.
void PutText(std::span<char16_t> field, std::u16string_view text) {
    std::ranges::copy(text.substr(0, field.size() - 1), field.begin());
}

/// Reads a profile in the driver's format: the number of values, then each one's name, size and data, padded
/// to 8 bytes. Empty if the first isn't the switch for the whole profile, "MstrEnbl".
std::optional<VideoProfile> Parse(std::span<const std::byte> profile) {
    VideoProfileHeader header;
    if (!ReadRecord(profile, header)) return {};
    std::span<const std::byte> rest = profile.subspan(sizeof header);
    VideoProfile values;
    VideoProfileValue value;
    for (uint32_t i = 0; i < header.count && ReadRecord(rest, value); ++i) {
        rest = rest.subspan(sizeof value);
        if (value.bytes > rest.size()) break;
        ProfileValue& own = values.emplace_back(
            std::string(value.name.data(), strnlen(value.name.data(), value.name.size())));
        std::memcpy(&own.number, rest.data(), std::min<size_t>(value.bytes, sizeof own.number));
        const size_t next = AlignUp(sizeof value + value.bytes, 8) - sizeof value;
        rest = rest.subspan(std::min(next, rest.size()));
    }
    if (values.empty() || values.front().name != "MstrEnbl") return {};
    return values;
}

}  // namespace

/// Finds the name under which the driver has the application's profile, and stores it in `name_`:
///
///   browser                        the address of its page
///   store application              its package
///   player process of a browser    the number of the page's profile
///   player process of another      the other's file name
///   any other                      its own file name
///
/// Returns false if there is no such name. Leaves `name_` as it is, and returns true, for a browser's player
/// process that the driver hasn't listed yet.
bool AppDetector::Identify() {
    const platform::ProcessInfo process = platform::CurrentProcess();
    const std::string image(platform::FileNameOf(process.imagePath));
    if (image.empty()) return false;
    std::optional<std::string> name = image;
    isBrowser_ = IsSameName(image, kBrowser);
    if (isBrowser_) {
        name = platform::Environment("CrispaneUrl");
    } else if (IsSameName(image, "wwahost.exe")) {  // runs store applications
        name = process.package;
    } else if (IsSameName(image, "mfpmp.exe")) {  // plays protected media for other processes
        const std::string parent(platform::FileNameOf(process.parentImagePath));
        if (parent.empty()) return false;
        if (IsSameName(parent, kBrowser)) {
            const auto known =
                std::ranges::find(processes_, static_cast<int32_t>(process.id), &ProcessProfile::process);
            if (known == processes_.end()) {
                // Ask the driver to list this process. `LoadProfile` is called again once it has.
                SendPlayerNotice(process.parentId);
                return true;
            }
            name = std::to_string(known->profile);
        } else {
            name = parent;
        }
    }
    if (!name) return false;
    name_ = *name;
    return true;
}

/// Gets the application's profile from the driver. Empty if there is none or it refuses (`hasFailed`).
std::vector<std::byte> AppDetector::FetchProfile(bool& hasFailed) {
    constexpr uint32_t kMostBytes = 1 << 20;
    VideoProfileQuestion question;
    PutText(question.name, platform::ToUtf16(name_));
    const auto answer = Ask<VideoProfileAnswer>(device_, question.kCode, question);
    hasFailed = !answer;
    if (hasFailed || answer->bytes == 0 || answer->bytes > kMostBytes) return {};

    std::vector<std::byte> profile(answer->bytes);
    const VideoProfileRequest request{.bytes = answer->bytes,
                                      .profile = answer->profile,
                                      .data = reinterpret_cast<uint64_t>(profile.data())};
    const auto delivered = Ask<VideoProfileAnswer>(device_, request.kCode, request);
    hasFailed = !delivered;
    if (hasFailed || delivered->bytes != answer->bytes) return {};
    return profile;
}

/// Gets the application's profile: nothing after a failure, an empty one if none is switched on.
std::optional<VideoProfile> AppDetector::LoadProfile(std::span<const ProcessProfile> processes) {
    const std::scoped_lock lock(lock_);
    isFetched_ = isApplied_ = false;
    processes_.assign(processes.begin(), processes.end());
    if (!Identify()) return {};
    if (name_.empty()) return VideoProfile{};  // not known yet, or a page without an address

    bool hasFailed = false;
    const std::vector<std::byte> bytes = FetchProfile(hasFailed);
    if (hasFailed) return {};
    if (bytes.empty()) return VideoProfile{};
    isFetched_ = true;
    std::optional<VideoProfile> profile = Parse(bytes);
    if (!profile) return {};
    isApplied_ = profile->front().IsOn();
    return isApplied_ ? profile : VideoProfile{};
}

/// Tells the driver which application, or which tab of a browser, runs if it has a profile.
void AppDetector::NotifyIfFetched() {
    const std::scoped_lock lock(lock_);
    if (!isFetched_ || name_.empty()) return;
    const auto tab = isBrowser_ ? platform::Environment("CrispaneTab") : std::nullopt;
    SendNotice(tab ? name_ + ':' + *tab : name_);
}

void AppDetector::SendPlayerNotice(uint32_t processId) {
    SendNotice("mfpmp.exe:" + std::to_string(static_cast<int32_t>(processId)));
}

/// Sends an application's name to the driver, cut to what its message can hold.
void AppDetector::SendNotice(const std::string& text) {
    constexpr size_t kMostUnits = 63;
    const std::u16string wide = platform::ToUtf16(text);
    if (wide.size() > kMostUnits) TraceFailure(TraceCategory::FeatureTables);
    ApplicationNameNotice notice;
    PutText(std::span(notice.name).first(kMostUnits + 1), wide);
    Ask<ApplicationNameAnswer>(device_, RequestWith(notice.kCommand, notice));
}

bool AppDetector::IsLyncHost() {
    if (!HasUrlSetting()) return false;
    const std::scoped_lock lock(lock_);
    if (name_.empty()) Identify();
    return IsSameName(name_, "LyncMX.exe");
}

bool AppDetector::HasUrlSetting() const { return SettingsOf(device_).GetText(TextSetting::url0).has_value(); }

bool AppDetector::IsProfileApplied() const {
    const std::scoped_lock lock(lock_);
    return isApplied_;
}

}  // namespace mmd
