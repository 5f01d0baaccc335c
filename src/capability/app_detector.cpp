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

using Escapes = VideoProfileEscapes;

constexpr std::string_view kBrowser = "iexplore.exe";

bool IsSameName(std::string_view a, std::string_view b) {
    const auto lower = [](char letter) {
        return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
    };
    return std::ranges::equal(a, b, {}, lower, lower);
}

/// Writes as much of a text as fits, with its end.
template <size_t kSize>
void PutText(EscapeBlock<kSize>& block, size_t offset, std::u16string_view text, size_t most) {
    const size_t units = std::min(text.size(), most);
    std::memcpy(&block.Bytes()[offset], text.data(), units * sizeof(char16_t));
}

/// The values behind the profile's own switch. Empty for anything but a profile.
std::optional<VideoProfile> Parse(std::span<const std::byte> profile) {
    if (profile.size() < Escapes::kProfileValues) return {};
    const auto count = At<uint32_t>(profile, Escapes::kProfileCount);
    std::span<const std::byte> rest = profile.subspan(Escapes::kProfileValues);
    VideoProfile values;
    for (uint32_t i = 0; i < count && rest.size() >= Escapes::kValueHeader; ++i) {
        constexpr size_t kNameSize = 16;
        const size_t size = At<uint32_t>(rest, kNameSize);
        if (size > rest.size() - Escapes::kValueHeader) break;
        const char* const name = reinterpret_cast<const char*>(rest.data());
        ProfileValue& value = values.emplace_back(std::string(name, strnlen(name, kNameSize)));
        std::ranges::copy(rest.subspan(Escapes::kValueHeader, std::min(size, sizeof(value.number))),
                          std::as_writable_bytes(std::span(&value.number, 1)).begin());
        rest = rest.subspan(std::min<size_t>(AlignUp(Escapes::kValueHeader + size, 8), rest.size()));
    }
    if (values.empty() || values.front().name != "MstrEnbl") return {};
    return values;
}

}  // namespace

bool AppDetector::Identify() {
    const platform::ProcessInfo process = platform::CurrentProcess();
    const std::string image(platform::FileNameOf(process.imagePath));
    if (image.empty()) return false;
    std::optional<std::string> name = image;
    isBrowser_ = IsSameName(image, kBrowser);
    if (isBrowser_) {
        name = platform::Environment("CrispaneUrl");
    } else if (IsSameName(image, "wwahost.exe")) {
        name = process.package;
    } else if (IsSameName(image, "mfpmp.exe")) {
        const std::string parent(platform::FileNameOf(process.parentImagePath));
        if (parent.empty()) return false;
        if (IsSameName(parent, kBrowser)) {
            const auto known =
                std::ranges::find(processes_, static_cast<int32_t>(process.id), &ProcessProfile::process);
            if (known == processes_.end()) {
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

std::vector<std::byte> AppDetector::FetchProfile(bool& hasFailed) {
    constexpr size_t kText = 8, kMostUnits = 512, kSize = 8, kHandle = 12, kAddress = 20;
    constexpr uint32_t kBlockWord = Escapes::kBlock - 4, kMostBytes = 1 << 20;
    EscapeBlock<Escapes::kSizeQuery> question{Escapes::kSizeQuery - 4, Escapes::kSizeQuery - 4};
    PutText(question, kText, platform::ToUtf16(name_), kMostUnits);
    question.Put(1080, uint64_t{9});
    EscapeBlock<Escapes::kBlock> answer{kBlockWord, kBlockWord};
    hasFailed = device_.Escape(Escapes::kSize, question.Bytes(), answer.Bytes()) != 0;
    const auto size = answer.At<uint32_t>(kSize);
    if (hasFailed || size == 0 || size > kMostBytes) return {};

    std::vector<std::byte> profile(size);
    EscapeBlock<Escapes::kBlock> request{kBlockWord, kBlockWord, size};
    request.Put(kHandle, answer.At<uint64_t>(kHandle));
    request.Put(kAddress, profile.data());
    EscapeBlock<Escapes::kBlock> delivered{kBlockWord, kBlockWord};
    hasFailed = device_.Escape(Escapes::kRead, request.Bytes(), delivered.Bytes()) != 0;
    if (hasFailed || delivered.At<uint32_t>(kSize) != size) return {};
    return profile;
}

std::optional<VideoProfile> AppDetector::LoadProfile(std::span<const ProcessProfile> processes) {
    const std::scoped_lock lock(lock_);
    isFetched_ = isApplied_ = false;
    processes_.assign(processes.begin(), processes.end());
    if (!Identify()) return {};
    if (name_.empty()) return VideoProfile{};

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

void AppDetector::NotifyIfFetched() {
    const std::scoped_lock lock(lock_);
    if (!isFetched_ || name_.empty()) return;
    const auto tab = isBrowser_ ? platform::Environment("CrispaneTab") : std::nullopt;
    SendNotice(tab ? name_ + ':' + *tab : name_);
}

void AppDetector::SendPlayerNotice(uint32_t processId) {
    SendNotice("mfpmp.exe:" + std::to_string(static_cast<int32_t>(processId)));
}

void AppDetector::SendNotice(const std::string& text) {
    constexpr size_t kText = 24, kMostUnits = 63, kFlags = 200;
    const std::u16string wide = platform::ToUtf16(text);
    if (wide.size() > kMostUnits) TracePoint(TraceCategory::FeatureTables);
    DriverRequest<Escapes::kNameNotice> notice(Escapes::kName);
    PutText(notice, kText, wide, kMostUnits);
    notice.Put(kFlags, 0x40u);
    constexpr uint32_t kAnswerWord = Escapes::kNameNoticeAnswer - 4;
    EscapeBlock<Escapes::kNameNoticeAnswer> answer{kAnswerWord, kAnswerWord};
    device_.EscapeCommand(notice.Bytes(), answer.Bytes());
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
