/*
 * Plays the kernel-mode driver: takes the library's escapes, checks their form strictly and
 * answers them from a small remembered state. Answer splits a shared block into input and output
 * where needed, Respond looks up a row by code and sizes in one of two tables, and the row's
 * function does the work under the lock. These functions use fixed offsets without checking
 * bounds, because the sizes were matched before. A new escape thus needs a row whose sizes cover
 * what its function touches. Status 0 means success.
 */
#include "simulator/host/kernel_driver.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "mmd/display_records.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "mmd/power_records.h"
#include "mmd/video_profile_records.h"
#include "mmd/vq_feature_records.h"
#include "platform/text.h"

namespace sim {

/// What the driver remembers between escapes.
struct DriverState {
    HostDescription host;  ///< its `driverValues` include what the library has written
    std::map<uint32_t, uint32_t> registers;
    // Counted up before use, so the first fence is 1.
    uint32_t lastFence = 0;
    uint32_t lastPowerState = 0;
    std::array<uint32_t, 2> engineWords{};  ///< see `KeepEngineWords`
    // Not owned, and may be null; the functions for overlays check for that.
    Displays* displays = nullptr;
    // Valid only during an answer: Respond sets it under the lock just before it calls the row's
    // function.
    HostHandle stream = 0;  ///< graphics context of the device whose escape is being answered
    std::array<float, 5> colors{100, 100, 100, 100, 100};
    /// The control panel: the rows that the library offers, and what the user has selected in them.
    std::vector<mmd::FeatureEntry> features;
    // Has one entry for each name that was ever offered. Entries stay when the library offers
    // other rows, so every row in `features` finds its choice here.
    std::vector<mmd::FeatureState> choices;
    std::set<uint32_t> heldRates;    ///< displays whose refresh rate is held at that of a video
    std::set<uint32_t> pairedViews;  ///< displays that show stereoscopic pictures
    /// By device, the allocation that it shares with its encode engine.
    std::map<HostHandle, uint32_t> encodeBuffers;
};

namespace {

namespace escape = mmd::driver_escape;
namespace request = mmd::driver_request;
using In = std::span<const std::byte>;
using Out = std::span<std::byte>;

constexpr uint32_t kRequestRefused = 1;
/// The driver counts clocks in units of 10 kHz.
constexpr uint32_t kUnitsPerMHz = 100;

// Copies the bytes, because a record may lie at any alignment in the block. The caller must know
// that the block reaches to offset + sizeof(T).
template <typename T = uint32_t>
T Read(In block, size_t offset) {
    T value;
    std::memcpy(&value, block.data() + offset, sizeof(T));
    return value;
}

// Like Read, this relies on the caller for the bounds.
void Put(Out block, size_t offset, uint32_t value) {
    std::memcpy(block.data() + offset, &value, sizeof(value));
}

/// Writes the answer to the output, and returns success.
uint32_t Give(Out block, const auto& answer) {
    // The output must have room for the whole record; the row's output size sees to that.
    std::memcpy(block.data(), &answer, sizeof answer);
    return 0;
}

template <size_t kCapacity>
std::array<char, kCapacity> Field(std::string_view text) {
    // Starts with zeros and copies at most kCapacity - 1 characters, so the text is always
    // terminated. Longer text is cut: a field of 24 keeps 23 characters.
    std::array<char, kCapacity> field{};
    text.copy(field.data(), kCapacity - 1);
    return field;
}

/// Converts an address in a record to a pointer: registry requests and profiles use the caller's own memory.
template <typename T>
T* Follow(uint64_t address) {
    return reinterpret_cast<T*>(address);
}

/// Name of a value in the driver's registry key, as `HostDescription::driverValues` has it.
std::string NameOf(const mmd::RegistryValueRequest& value) {
    const std::string name = Follow<const char>(value.name);
    const auto* subkey = Follow<const char>(value.subkey);
    // A null or empty subkey gives the bare name; subkey "A" and name "B" give "A\B". ReadValue
    // and WriteValue both build their keys here, so a written value is found again under the same
    // pair.
    return subkey && *subkey ? std::string(subkey) + "\\" + name : name;
}

constexpr uint32_t kTextValue = 1;

/// Text values are UTF-16; others are passed on as they are.
uint32_t ReadValue(DriverState& driver, In in, Out) {
    const auto wanted = Read<mmd::RegistryValueRequest>(in, request::kParameters);
    const auto value = driver.host.driverValues.find(NameOf(wanted));
    if (value == driver.host.driverValues.end()) return kRequestRefused;
    const auto hand = [&](const void* data, size_t size) {
        // A buffer that is too small gets nothing at all, not a part of the value.
        if (size > wanted.size) return kRequestRefused;
        std::memcpy(Follow<void>(wanted.data), data, size);
        return 0u;
    };
    if (wanted.type != kTextValue) return hand(value->second.data(), value->second.size());
    const std::u16string text = mmd::platform::ToUtf16(value->second);
    // The terminator counts: "abc" takes 4 units, or 8 bytes, so a buffer of 6 bytes is refused.
    return hand(text.c_str(), (text.size() + 1) * sizeof(char16_t));
}

uint32_t WriteValue(DriverState& driver, In in, Out) {
    const auto given = Read<mmd::RegistryValueRequest>(in, request::kParameters);
    // Creates the value if it doesn't exist yet, so that writing works for new names and ReadValue
    // finds them from then on.
    std::string& value = driver.host.driverValues[NameOf(given)];
    if (given.type != kTextValue) {
        value.assign(Follow<const char>(given.data), given.size);
    } else {
        // The given size is in bytes, while the view counts UTF-16 units.
        const std::u16string_view text(Follow<const char16_t>(given.data), given.size / sizeof(char16_t));
        // Cuts at the first terminator, which mustn't become part of the stored text. Without one,
        // find returns npos and substr takes everything.
        value = mmd::platform::ToUtf8(text.substr(0, text.find(u'\0')));
    }
    return 0;
}

/// The current clocks.
template <typename Answer, uint32_t kUnits = kUnitsPerMHz>
uint32_t PresentClocks(DriverState& driver, In, Out out) {
    Answer answer;
    // With the default units, 1500 MHz becomes 150000. The row for the sensors passes 1 as the
    // factor and so reports plain MHz.
    answer.engine = driver.host.clocks.engine * kUnits;
    answer.memory = driver.host.clocks.memory * kUnits;
    return Give(out, answer);
}

/// An answer of zeros.
template <typename Answer>
uint32_t Nothing(DriverState&, In, Out out) {
    return Give(out, Answer{});
}

/// Stores the rows of the control panel that the library offers. New rows start with their defaults; in
/// others, the user's choices remain.
uint32_t KeepFeatures(DriverState& driver, In in, Out) {
    using mmd::FeatureEntry, mmd::FeatureState;
    const size_t count = Read<mmd::VqListHeader>(in, 0).entryCount;
    // The row has only made sure that a whole number of entries follows. Here their number must
    // also be the one that the header states.
    if (in.size() != mmd::VqEscapes::kHeader + count * sizeof(FeatureEntry)) return kRequestRefused;
    // The new list replaces the old one completely, while `choices` only grows.
    driver.features.clear();
    for (size_t at = mmd::VqEscapes::kHeader; at < in.size(); at += sizeof(FeatureEntry)) {
        const auto& entry = driver.features.emplace_back(Read<FeatureEntry>(in, at));
        // A known name keeps its state, even if the library now offers the row with other
        // defaults.
        if (std::ranges::find(driver.choices, entry.name, &FeatureState::name) != driver.choices.end())
            continue;
        driver.choices.push_back({.name = entry.name,
                                  .enabled = entry.isOnByDefault,
                                  .value = entry.value,
                                  .choice = entry.choice});
    }
    return 0;
}

// Takes over the whole record that follows the header. The name must have been offered at some
// time; it needn't be among the present rows, because the search goes through `choices`.
uint32_t SetChoice(DriverState& driver, In in, Out) {
    const auto state = Read<mmd::FeatureState>(in, mmd::VqEscapes::kHeader);
    const auto choice = std::ranges::find(driver.choices, state.name, &mmd::FeatureState::name);
    if (choice == driver.choices.end()) return kRequestRefused;
    *choice = state;
    return 0;
}

/// Returns the user's choices in the order of the rows. Fails while the library hasn't offered any rows.
uint32_t TellChoices(DriverState& driver, In, Out out) {
    if (driver.features.empty()) return kRequestRefused;
    size_t at = mmd::VqEscapes::kHeader;
    uint32_t count = 0;
    for (const mmd::FeatureEntry& entry : driver.features) {
        // Stops at the last row that fits completely. The count written below then tells how many
        // there are, which may be fewer than the library has offered.
        if (at + sizeof(mmd::FeatureState) > out.size()) break;
        const auto choice = std::ranges::find(driver.choices, entry.name, &mmd::FeatureState::name);
        // The result needs no check against the end, since KeepFeatures adds a choice for each row
        // that lacks one.
        std::memcpy(out.data() + at, &*choice, sizeof(*choice));
        at += sizeof(*choice);
        ++count;
    }
    Put(out, offsetof(mmd::VqListHeader, count), count);
    return 0;
}

/// Finds the profile of an application. Its handle is its index in the list, from 1 on.
uint32_t FindProfile(DriverState& driver, In in, Out out) {
    const auto question = Read<mmd::VideoProfileQuestion>(in, 0);
    // The name fills a fixed array and may lack a terminator, hence the view with an explicit
    // length.
    const std::u16string_view name(question.name.data(), question.name.size());
    auto& profiles = driver.host.profiles;
    const auto found = profiles.find(mmd::platform::ToUtf8(name.substr(0, name.find(u'\0'))));
    // An unknown application isn't an error: the status is success, and the default record says
    // that there is no profile.
    if (found == profiles.end()) return Give(out, mmd::VideoProfileAnswer{});
    return Give(out, mmd::VideoProfileAnswer{
                         .bytes = static_cast<uint32_t>(found->second.size()),
                         .profile = static_cast<uint64_t>(std::distance(profiles.begin(), found) + 1)});
}

uint32_t ReadProfile(DriverState& driver, In in, Out out) {
    const auto wanted = Read<mmd::VideoProfileRequest>(in, 0);
    const uint64_t number = wanted.profile;
    // Must come before std::next, which would run past the end of the list. Handles count from 1,
    // so with two profiles 1 and 2 are valid.
    if (number == 0 || number > driver.host.profiles.size()) return kRequestRefused;
    const auto place = std::next(driver.host.profiles.begin(), static_cast<ptrdiff_t>(number - 1));
    const std::vector<std::byte>& profile = place->second;
    // The library must ask for exactly the size that FindProfile told it, since the whole profile
    // is copied to its memory below.
    if (wanted.bytes != profile.size()) return kRequestRefused;
    std::ranges::copy(profile, Follow<std::byte>(wanted.data));
    return Give(out, mmd::VideoProfileAnswer{.bytes = wanted.bytes});
}

using Frame = mmd::DriverRequestFrame;

/// The header of a driver request; zeros where the block is too short.
Frame FrameOf(In request) {
    Frame frame;
    std::memcpy(&frame, request.data(), std::min(request.size(), sizeof frame));
    return frame;
}

/// Checks the header of a request. `size` is that of the parameters with the header, without the items of a
/// list after them.
bool HasRequestFrame(In request, size_t size) {
    const Frame frame = FrameOf(request);
    // `bytes` counts what follows that field, lists included, whereas `parameterBytes` leaves out
    // the items. With parameters up to byte 52 and two items of 32, the request has 116 bytes, but
    // `parameterBytes` is still 52 - kShort. Requests of just kShort bytes end before that field,
    // so it isn't compared.
    return frame.bytes == request.size() - sizeof frame.bytes && frame.headBytes == Frame{}.headBytes &&
           frame.reserved12[0] == 0 && frame.reserved12[1] == 0 &&
           (size == Frame::kShort || frame.parameterBytes == size - Frame::kShort);
}

/// For escapes without an answer: the output may have any size.
constexpr size_t kNoAnswer = ~size_t{0};

/// Checks that the library has written the size of its output block into the block, as some requests expect
/// it. What counts as the size depends on the request.
bool TellsRoom(uint32_t command, In answer) {
    // Respond asks this only for rows with a fixed answer, so the words read here exist.
    switch (command) {
        case request::kPowerSupport: return Read(answer, 0) == 20 && Read(answer, 4) == 20;
        case request::kClockLevels: return Read(answer, 0) == 48 && Read(answer, 4) == 48;
        case request::kSensors: return Read(answer, 0) == 16;
        // By default the first word counts the bytes after itself: for the 2340 bytes of the
        // colors it must be 2336.
        default: return Read(answer, 0) == answer.size() - 4;
    }
}

/// A 32-bit value that a block always has at this offset. Real drivers may rely on it.
struct FixedWord {
    // An offset that no block can have. It marks unused places in FixedWords, which HasWords
    // skips.
    static constexpr size_t kNone = ~size_t{0};

    size_t place = kNone;
    uint32_t value = 0;
};
using FixedWords = std::array<FixedWord, 3>;
// Takes up to three pairs of offset and value. Fixed(0, 128, 4, 2) demands 128 at offset 0 and 2
// at offset 4, and leaves the third place unused.
constexpr FixedWords Fixed(size_t first, uint32_t value, size_t second = FixedWord::kNone,
                           uint32_t secondValue = 0, size_t third = FixedWord::kNone,
                           uint32_t thirdValue = 0) {
    return {{{first, value}, {second, secondValue}, {third, thirdValue}}};
}

/// An escape or a driver request that the driver knows: sizes of input and output, the function that answers
/// it, and values that the input must contain.
struct Request {
    // In kRequests this is the command of the driver request. Several rows may share a code if
    // their sizes differ; Respond takes the first one that fits.
    uint32_t code;
    size_t inputSize;
    size_t outputSize;
    // Returns the status for the library. It runs with the driver's lock held, and after the sizes
    // and words have been checked.
    uint32_t (*answer)(DriverState& driver, In in, Out out);
    FixedWords words{};
    size_t itemSize = 0;        ///< size of an item, if a list follows the input; 0: none
    size_t outputItemSize = 0;  ///< the same for the output

    bool Takes(size_t size) const { return Fits(size, inputSize, itemSize); }
    bool Gives(size_t size) const {
        return outputSize == kNoAnswer || Fits(size, outputSize, outputItemSize);
    }

    // Call this only once Takes has accepted the block, because the offsets are read without a
    // check.
    bool HasWords(In block) const {
        return std::ranges::all_of(words, [&](const FixedWord& word) {
            return word.place == FixedWord::kNone || Read(block, word.place) == word.value;
        });
    }

    // With 52 bytes and items of 32, the sizes 52, 84 and 116 fit, but 100 doesn't. Comparing with
    // `least` first keeps the unsigned subtraction from wrapping around.
    static bool Fits(size_t size, size_t least, size_t item) {
        return size == least || (item != 0 && size > least && (size - least) % item == 0);
    }
};

// Tells three cases apart: an index from 6 on is refused, a lower one without a display gets a
// default record and success, and the others get the display's mode.
uint32_t DescribeDisplay(DriverState& driver, In in, Out out) {
    constexpr uint32_t k32BitsPerPixel = 22;
    const uint32_t index = Read<mmd::DisplayRequest>(in, 0).display;
    if (index >= 6) return kRequestRefused;
    if (index >= driver.host.displays.size()) return Give(out, mmd::DisplayAnswer{});
    // This list may be shorter than that of the displays; those without an entry count as not
    // turned.
    const auto& turns = driver.host.displayTurns;
    return Give(out, mmd::DisplayAnswer{.isConnected = 1,
                                        .width = driver.host.displays[index].width,
                                        .height = driver.host.displays[index].height,
                                        .quarterTurns = index < turns.size() ? turns[index] : 0,
                                        .format = k32BitsPerPixel});
}

uint32_t DescribeFirmwareAndMemory(DriverState& driver, In, Out out) {
    return Give(out, mmd::FirmwareAndMemoryAnswer{.valid = mmd::FirmwareAndMemoryAnswer::kHasMemoryType,
                                                  .version = Field<24>("7.1.0"),
                                                  .partNumber = Field<64>("VIDEO-0001"),
                                                  .date = Field<24>("2019/06/01 12:00"),
                                                  .memoryType = Field<48>(driver.host.memoryType)});
}

// The lowest clocks are a quarter of the present ones: 1500 MHz gives 150000 units, and 37500 as
// the lowest.
uint32_t DescribePowerLevel(DriverState& driver, In, Out out) {
    const auto& clocks = driver.host.clocks;
    return Give(out, mmd::LevelClocksAnswer{.lowestEngine = clocks.engine * kUnitsPerMHz / 4,
                                            .engine = clocks.engine * kUnitsPerMHz,
                                            .lowestMemory = clocks.memory * kUnitsPerMHz / 4,
                                            .memory = clocks.memory * kUnitsPerMHz,
                                            .video = clocks.video * kUnitsPerMHz,
                                            .decode = clocks.decode * kUnitsPerMHz});
}

uint32_t DescribePowerManagement(DriverState&, In in, Out out) {
    const auto capability = Read<mmd::PowerCapability>(in, request::kParameters);
    mmd::PowerSupportAnswer answer;
    // Sets every value to 1 for context requests and to 0 for the other capabilities.
    answer.values.fill(capability == mmd::PowerCapability::ContextRequests);
    // Two rows serve this command and differ only in the size of the output. Respond has accepted
    // either size, so here it must be matched with the capability that was asked for.
    if (out.size() != answer.SizeFor(capability)) return kRequestRefused;
    // Copies as much of the record as this capability uses, which may be less than the whole.
    std::memcpy(out.data(), &answer, out.size());
    return 0;
}

// Answers with success and leaves the output as the library has filled it. For notices that change
// nothing in the driver's state.
uint32_t Accept(DriverState&, In, Out) { return 0; }

// Registers that neither the description nor the constructor has set read as 0, with success.
uint32_t ReadRegister(DriverState& driver, In in, Out out) {
    const auto found = driver.registers.find(Read<mmd::RegisterQuestion>(in, 0).number);
    return Give(out, mmd::RegisterAnswer{.value = found == driver.registers.end() ? 0 : found->second});
}

// Each call hands out the next number. Closing a fence is merely accepted, so numbers don't come
// back into use.
uint32_t OpenFence(DriverState& driver, In, Out out) {
    return Give(out, mmd::FenceRecord{.fence = ++driver.lastFence});
}

/// Two values that the library stores in the driver: sets both, sets the first, or reads them.
uint32_t KeepEngineWords(DriverState& driver, In in, Out out) {
    const auto wanted = Read<mmd::EngineWordsRequest>(in, 0);
    // The two operations that set words leave the output alone; only reading writes an answer.
    switch (wanted.operation) {
        case wanted.kSetBoth: driver.engineWords = wanted.words; return 0;
        case wanted.kSetFirst: driver.engineWords[0] = wanted.words[0]; return 0;
        case wanted.kRead: return Give(out, mmd::EngineWordsAnswer{.words = driver.engineWords});
        default: return kRequestRefused;
    }
}

/// Eight values about the decode engines, and a flag.
uint32_t DescribeDecodeEngines(DriverState&, In, Out out) {
    return Give(out, mmd::EngineReportRecord{.values = {0, 1}});
}

/// Creates or updates a power state for a context or for a group of features, and returns its handle. The
/// fields at 24, 32 and 72 of the request say which kind it is, and must match.
uint32_t RequestPowerState(DriverState& driver, In in, Out out) {
    constexpr uint32_t kContext = 3, kFirstGroup = 9, kSecondGroup = 10;
    const uint32_t kind = Read(in, 24);
    const bool isContexts = Read(in, 32) == 3 && Read(in, 72) == 1;
    const bool isGroups = Read(in, 32) == 0 && Read(in, 72) == 0;
    // A context's state needs 3 at offset 32 and 1 at offset 72, a group's needs 0 at both. Kinds
    // other than 3, 9 and 10 are refused, whatever the other fields hold.
    if (kind == kContext ? !isContexts : !isGroups || (kind != kFirstGroup && kind != kSecondGroup))
        return kRequestRefused;
    const uint32_t state = Read<mmd::PowerStateRequest>(in, request::kParameters).handle;
    // Handle 0 asks for a new state, and the first one gets 1. Any other handle is an update and
    // comes back unchanged.
    return Give(out, mmd::PowerStateAnswer{.handle = state != 0 ? state : ++driver.lastPowerState});
}

uint32_t ReportClocks(DriverState& driver, In, Out out) {
    using Answer = mmd::ReportedClocksAnswer;
    return Give(out, Answer{.valid = Answer::kEngine | Answer::kMemory,
                            .engine = driver.host.clocks.engine * kUnitsPerMHz,
                            .memory = driver.host.clocks.memory * kUnitsPerMHz});
}

// Also sets the size of the output in the row for kClockLevels, so that the loop in
// DescribeClockLevels stays within the block.
constexpr uint32_t kClockLevels = 4;

uint32_t CountClockLevels(DriverState&, In, Out out) {
    return Give(out, mmd::ClockLevelCount{.count = kClockLevels});
}

/// The levels start with the highest one, as with all drivers that don't report lowest clocks; others report
/// rising levels.
uint32_t DescribeClockLevels(DriverState& driver, In, Out out) {
    Give(out, mmd::ClockLevelList{.count = kClockLevels});
    for (uint32_t i = 0; i < kClockLevels; ++i) {
        // Runs from 4 down to 1: a clock of 2000 MHz gives 200000, 150000, 100000 and 50000 units.
        const uint32_t quarters = kClockLevels - i;
        Give(out.subspan(sizeof(mmd::ClockLevelList) + i * sizeof(mmd::ClockLevel)),
             mmd::ClockLevel{.engine = driver.host.clocks.engine * kUnitsPerMHz * quarters / 4,
                             .memory = driver.host.clocks.memory * kUnitsPerMHz * quarters / 4});
    }
    return 0;
}

uint32_t DescribeSustainableClocks(DriverState& driver, In, Out out) {
    const auto& clocks = driver.host.clocks;
    return Give(out, mmd::SustainableClocksAnswer{.engine = clocks.engine * kUnitsPerMHz,
                                                  .units = clocks.units,
                                                  .otherEngine = clocks.engine * kUnitsPerMHz,
                                                  .otherMemory = clocks.memory * kUnitsPerMHz,
                                                  .otherUnits = clocks.units});
}

uint32_t CountFlips(DriverState& driver, In in, Out out) {
    // The flag serves as the index of the plane, so values above kUnderlay must be refused before
    // it is used.
    const uint32_t plane = Read<mmd::OverlayFlipsQuestion>(in, 0).isUnderlay;
    if (plane > Displays::kUnderlay) return kRequestRefused;
    // Counts the flips of the device that asks. Without displays the answer is 0.
    const uint32_t flip = driver.displays ? driver.displays->Get(driver.stream, plane).flipsDone : 0;
    return Give(out, mmd::OverlayFlipsAnswer{.flip = flip});
}

// Passes the notice on to the displays under the sending device's context. Without displays it is
// accepted and dropped. The driver's lock is held during the call.
uint32_t TakeOverlayNotice(DriverState& driver, In in, Out) {
    if (driver.displays) driver.displays->OnNotice(driver.stream, Read<mmd::OverlayNotice>(in, 0));
    return 0;
}

/// Brightness, contrast, hue, saturation and gamma of the displays, each with its range.
uint32_t DescribeColors(DriverState& driver, In, Out out) {
    // Starts from what the library has put into the output, so that the fields outside the
    // controls, such as the size at the front, survive the copy back.
    auto colors = Read<mmd::DisplayColors>(out, 0);
    // The present values are those that SetColors has stored; until then each is 100.
    for (size_t i = 0; i < driver.colors.size(); ++i)
        colors.controls[i] = {
            .least = 0, .most = 200, .usual = 100, .now = driver.colors[i], .isSupported = 1};
    std::memcpy(out.data(), &colors, sizeof colors);
    return 0;
}

uint32_t SetColors(DriverState& driver, In in, Out) {
    using Change = mmd::DisplayColorChange;
    // As in KeepFeatures, the count in the request must agree with its length, or the loop would
    // take in a different number of changes than announced.
    if (in.size() != Change::kFirst + Read(in, Change::kCount) * sizeof(Change)) return kRequestRefused;
    for (size_t at = Change::kFirst; at < in.size(); at += sizeof(Change)) {
        const auto change = Read<Change>(in, at);
        // The kind is an index into the five colors. Changes ahead of a refused one in the list
        // stay in effect.
        if (change.kind >= driver.colors.size()) return kRequestRefused;
        driver.colors[change.kind] = change.value;
    }
    return 0;
}

/// Sets, changes or releases the refresh rate that a display holds for a video. Only a rate that is held can
/// change or be released.
uint32_t HoldRate(DriverState& driver, In in, Out out) {
    using Escape = mmd::DisplayRateEscape;
    const auto request = Read<Escape>(in, 0);
    const bool isHeld = driver.heldRates.contains(request.display);
    const bool isStart = request.kind == Escape::kStart;
    const bool hasRate = request.numerator != 0 && request.denominator != 0;
    // Equality covers two errors at once: a start while the rate is held, and a change or release
    // while it isn't. Except for a release, the rate must also be a proper fraction, with neither
    // part 0.
    if (isStart == isHeld || (request.kind != Escape::kRelease && !hasRate)) return kRequestRefused;
    if (isStart) driver.heldRates.insert(request.display);
    if (request.kind == Escape::kRelease) driver.heldRates.erase(request.display);
    // Only this word of the output is written.
    Put(out, 8, 0);
    return 0;
}

uint32_t TellEncodeBufferSize(DriverState&, In in, Out out) {
    // The three kinds of encode buffer messages share one escape code. The size of the input has
    // selected this function, and the command in the header must agree with it.
    if (FrameOf(in).command != mmd::encode_buffer::kAskForSize) return kRequestRefused;
    return Give(out, mmd::EncodeBufferAnswer{.bytes = 1 << 20});
}

uint32_t ShareEncodeBuffer(DriverState& driver, In in, Out) {
    const auto allocation = Read(in, request::kParameters + sizeof(uint32_t));
    const bool isRight = FrameOf(in).command == mmd::encode_buffer::kShare && allocation != 0;
    // emplace doesn't replace anything, so a second buffer for the same device is refused until
    // EndEncodeBuffer has removed the first. The order of the operands keeps wrong requests from
    // changing the map.
    return isRight && driver.encodeBuffers.emplace(driver.stream, allocation).second ? 0 : kRequestRefused;
}

uint32_t EndEncodeBuffer(DriverState& driver, In in, Out) {
    const bool isRight = FrameOf(in).command == mmd::encode_buffer::kEnd;
    // erase returns 0 if the device shares no buffer, which makes ending twice an error.
    return isRight && driver.encodeBuffers.erase(driver.stream) != 0 ? 0 : kRequestRefused;
}

/// Switches stereoscopic output of a display on or off.
uint32_t SwitchPairs(DriverState& driver, In in, Out) {
    using Escape = mmd::DisplayStreamEscape;
    const auto request = Read<Escape>(in, 0);
    // Any action but kStart counts as the end. Starting twice, or ending what wasn't started,
    // changes nothing in the set and is refused.
    const bool isDone = request.action == Escape::kStart ? driver.pairedViews.insert(request.display).second
                                                         : driver.pairedViews.erase(request.display) == 1;
    return isDone ? 0 : kRequestRefused;
}

/// Marks the display modes that show stereoscopic pictures. There are two kinds: at 120 Hz or more, and at 24
/// Hz.
uint32_t MarkStereoModes(DriverState&, In in, Out out) {
    constexpr uint32_t kFast = 120, kFilm = 24;
    const auto wanted = Read<mmd::StereoModesEscape>(in, 0);
    // The modes lie in the caller's own array and are marked in place; the output block carries no
    // modes.
    for (mmd::StereoDisplayMode& mode :
         std::span(Follow<mmd::StereoDisplayMode>(wanted.modes), wanted.count)) {
        // 144 Hz gives the first kind, 24 Hz the second, and 60 Hz none. Rates between 24 and 120
        // therefore count as not supported.
        mode.kind = mode.rate >= kFast ? mode.kFirst : mode.rate == kFilm ? mode.kSecond : mode.kNone;
        mode.isSupported = mode.kind != mode.kNone;
    }
    return Give(out, mmd::StereoModesAnswer{});
}

/// Columns: code, size of input, size of output, function, fixed values (offset, value, ...), size of list
/// items.
constexpr Request kEscapes[] = {
    {escape::kUsage, sizeof(mmd::UsageRequest), sizeof(mmd::UsageAnswer), Nothing<mmd::UsageAnswer>,
     Fixed(0, 5)},
    {escape::kDecodeLevel, 8, kNoAnswer, Accept},
    {escape::kDisplay, sizeof(mmd::DisplayRequest), sizeof(mmd::DisplayAnswer), DescribeDisplay,
     Fixed(0, 32)},
    {escape::kSurfaceLayout, sizeof(mmd::SurfaceLayoutNotice), kNoAnswer, Accept, Fixed(0, 128, 4, 2)},
    {mmd::DisplayRateEscape::kCode, sizeof(mmd::DisplayRateEscape), sizeof(mmd::DisplayRateAnswer), HoldRate},
    {mmd::encode_buffer::kEscape, 20, sizeof(mmd::EncodeBufferAnswer), TellEncodeBufferSize},
    {mmd::encode_buffer::kEscape, 56, 4, ShareEncodeBuffer},
    {mmd::encode_buffer::kEscape, 36, 4, EndEncodeBuffer},
    {escape::kRegister, sizeof(mmd::RegisterQuestion), sizeof(mmd::RegisterAnswer), ReadRegister,
     Fixed(0, 8)},
    {mmd::VideoProfileQuestion::kCode, sizeof(mmd::VideoProfileQuestion), sizeof(mmd::VideoProfileAnswer),
     FindProfile, Fixed(0, 1152, 4, 1152, 1080, 9)},
    {mmd::VideoProfileRequest::kCode, sizeof(mmd::VideoProfileRequest), sizeof(mmd::VideoProfileAnswer),
     ReadProfile, Fixed(0, 64, 4, 64)},
    {mmd::StereoModesEscape::kCode, sizeof(mmd::StereoModesEscape), sizeof(mmd::StereoModesAnswer),
     MarkStereoModes, Fixed(0, 64, 4, 64)},
    {escape::kSwitchableGraphics, sizeof(mmd::SwitchableGraphics), sizeof(mmd::SwitchableGraphics),
     Nothing<mmd::SwitchableGraphics>, Fixed(0, 68, 4, 64)},
    {escape::kOpenFence, 0, sizeof(mmd::FenceRecord), OpenFence},
    {escape::kCloseFence, sizeof(mmd::FenceRecord), kNoAnswer, Accept, Fixed(0, 64)},
    {escape::kEngineReport, sizeof(mmd::EngineReportRecord), sizeof(mmd::EngineReportRecord),
     DescribeDecodeEngines, Fixed(0, 64, 4, 64)},
    {escape::kSendJobValues, sizeof(mmd::JobValuesNotice), sizeof(mmd::JobValueRecord), Accept, Fixed(0, 32)},
    {escape::kAskForJobValue, sizeof(mmd::JobValueRecord), sizeof(mmd::JobValueRecord),
     Nothing<mmd::JobValueRecord>, Fixed(0, 32)},
    {escape::kEngineWords, sizeof(mmd::EngineWordsRequest), sizeof(mmd::EngineWordsAnswer), KeepEngineWords,
     Fixed(0, 64)},
    {escape::kJobTag, 67, kNoAnswer, Accept},
    {escape::kJobTag, 99, kNoAnswer, Accept},
    {mmd::OverlayNotice::kCode, sizeof(mmd::OverlayNotice), 32, TakeOverlayNotice, Fixed(0, 32)},
    {mmd::OverlayShowEscape::kCode, sizeof(mmd::OverlayShowEscape), sizeof(mmd::OverlayFlipAnswer), Accept,
     Fixed(0, 124)},
    {escape::kHideOverlay, 32, sizeof(mmd::OverlayFlipAnswer), Accept, Fixed(0, 32)},
    {mmd::OverlayMoveEscape::kCode, sizeof(mmd::OverlayMoveEscape), sizeof(mmd::OverlayFlipAnswer), Accept,
     Fixed(0, 124)},
    {escape::kOverlayAbilities, sizeof(mmd::OverlayAbilitiesRecord), sizeof(mmd::OverlayAbilitiesRecord),
     Nothing<mmd::OverlayAbilitiesRecord>, Fixed(0, 32, 4, 12)},
    {escape::kFullScreen, sizeof(mmd::FullScreenNotice), kNoAnswer, Accept, Fixed(0, 16, 4, 0)},
    {escape::kFlipsDone, sizeof(mmd::OverlayFlipsQuestion), sizeof(mmd::OverlayFlipsAnswer), CountFlips,
     Fixed(0, 32)},
    {mmd::OverlayFlipEscape::kCode, sizeof(mmd::OverlayFlipEscape), sizeof(mmd::OverlayFlipAnswer),
     Nothing<mmd::OverlayFlipAnswer>, Fixed(0, 148)},
    {mmd::DisplayStreamEscape::kCode, sizeof(mmd::DisplayStreamEscape), sizeof(mmd::DisplayStreamAnswer),
     SwitchPairs, Fixed(0, 64, 4, 64, 16, 1)},
    {mmd::VqEscapes::kCapabilities, 64, 32, Accept, Fixed(0, 64)},
    {mmd::VqEscapes::kNames, 68, 68, Accept, {}, sizeof(mmd::VqName)},
    {mmd::VqEscapes::kEntries, 68, 68, KeepFeatures, {}, sizeof(mmd::FeatureEntry)},
    {mmd::VqEscapes::kSetState, 132, 68, SetChoice, Fixed(0, 128, 4, 128, 8, 1)},
    {mmd::VqEscapes::kStates, 68, 68, TellChoices, Fixed(0, 64), 0, sizeof(mmd::FeatureState)},
    {escape::kDisplayValues, sizeof(mmd::DisplayValuesRequest), sizeof(mmd::DisplayValuesAnswer),
     Nothing<mmd::DisplayValuesAnswer>},
};

/// The same for driver requests, by their command. `request::kParameters` is the size of their header.
constexpr Request kRequests[] = {
    {mmd::ApplicationNameNotice::kCommand, request::kParameters + sizeof(mmd::ApplicationNameNotice),
     sizeof(mmd::ApplicationNameAnswer), Accept, Fixed(200, 64)},
    {request::kPowerManaged, 20, sizeof(mmd::PowerManagedAnswer), Nothing<mmd::PowerManagedAnswer>},
    {request::kDisplayScaling, 20, sizeof(mmd::DisplayScalingAnswer), Nothing<mmd::DisplayScalingAnswer>},
    {request::kReadValue, request::kParameters + sizeof(mmd::RegistryValueRequest),
     sizeof(mmd::RegistryValueAnswer), ReadValue, Fixed(60, 0x80000002)},
    {request::kWriteValue, request::kParameters + sizeof(mmd::RegistryValueRequest),
     sizeof(mmd::RegistryValueAnswer), WriteValue, Fixed(60, 0x80000002)},
    {request::kFirmwareAndMemory, 20, sizeof(mmd::FirmwareAndMemoryAnswer), DescribeFirmwareAndMemory},
    {request::kReportedClocks, 20, sizeof(mmd::ReportedClocksAnswer), ReportClocks},
    {request::kDecodePermission, 20, sizeof(mmd::DecodePermissionAnswer),
     [](DriverState& driver, In, Out out) {
         using Answer = mmd::DecodePermissionAnswer;
         // The answer is marked as valid only when decoding is forbidden; otherwise both fields
         // are 0.
         const bool isForbidden = driver.host.decodeForbidden;
         return Give(out, Answer{.isValid = isForbidden, .forbidden = isForbidden ? Answer::kForbidden : 0});
     }},
    {request::kEngineClocks, request::kParameters + sizeof(mmd::EngineClockRequest<mmd::ClockRequest>),
     sizeof(mmd::EngineClockAnswer), Nothing<mmd::EngineClockAnswer>, Fixed(24, 92)},
    {request::kReadColors, 52, 2340, DescribeColors},
    {request::kWriteColors, 52, kNoAnswer, SetColors, {}, 32},
    {request::kWriteOverlayColors, 52, kNoAnswer, SetColors, {}, 32},
    {request::kPowerSupport, request::kParameters + sizeof(mmd::PowerCapability),
     mmd::PowerSupportAnswer::SizeFor(mmd::PowerCapability::Displays), DescribePowerManagement},
    {request::kPowerSupport, request::kParameters + sizeof(mmd::PowerCapability),
     mmd::PowerSupportAnswer::SizeFor(mmd::PowerCapability::ContextRequests), DescribePowerManagement},
    {request::kClocks, 20, sizeof(mmd::ClocksAnswer), PresentClocks<mmd::ClocksAnswer>},
    {request::kNominalClocks, 32, sizeof(mmd::NominalClocksAnswer), PresentClocks<mmd::NominalClocksAnswer>,
     Fixed(24, 1)},
    {request::kLevelClocks, 36, sizeof(mmd::LevelClocksAnswer), DescribePowerLevel},
    {request::kPowerState, request::kParameters + sizeof(mmd::PowerStateRequest),
     sizeof(mmd::PowerStateAnswer), RequestPowerState},
    {request::kCountClockLevels, 20, sizeof(mmd::ClockLevelCount), CountClockLevels},
    {request::kClockLevels, 20, sizeof(mmd::ClockLevelList) + kClockLevels * sizeof(mmd::ClockLevel),
     DescribeClockLevels},
    {request::kClockPair, 20, sizeof(mmd::ClockPairAnswer), PresentClocks<mmd::ClockPairAnswer>},
    {request::kSustainableClocks, 20, sizeof(mmd::SustainableClocksAnswer), DescribeSustainableClocks},
    {request::kSensors, 20, sizeof(mmd::SensorsAnswer), PresentClocks<mmd::SensorsAnswer, 1>},
};

/// Escapes that change an overlay have flag 1 set; the one that asks for the overlay's abilities hasn't.
bool HasFlagOf(uint32_t code, uint32_t flags) {
    // Looks at the lowest bit alone, so flags of 5 pass for showing an overlay and flags of 4 for
    // asking for its abilities.
    switch (code) {
        case mmd::OverlayShowEscape::kCode:
        case mmd::OverlayMoveEscape::kCode:
        case escape::kHideOverlay: return (flags & 1) == 1;
        case escape::kOverlayAbilities: return (flags & 1) == 0;
        default: return true;
    }
}

}  // namespace

KernelDriver::KernelDriver(const HostDescription& description, Journal& journal, FaultPlan& faults,
                           Displays* displays)
    : state_(std::make_unique<DriverState>()), journal_(journal), faults_(faults) {
    constexpr uint32_t kAddressingRegister = 0x263E;
    // A copy: values that the library writes and displays that SetDisplays changes don't reach the
    // caller's description.
    state_->host = description;
    state_->registers = description.registers;
    state_->displays = displays;
    // emplace leaves an existing entry alone, so a value for this register in the description's
    // own list takes precedence over the chip's.
    state_->registers.emplace(kAddressingRegister, description.chip.addressingRegister);
}

// Defined here because DriverState is complete only in this file, and unique_ptr needs the whole
// type to delete it.
KernelDriver::~KernelDriver() = default;

void KernelDriver::SetDisplays(const std::vector<mmd::platform::DisplayMode>& modes,
                               const std::vector<uint32_t>& turns) {
    // Escapes on other threads read both lists under this lock, so they see the old pair or the
    // new one, but no mixture.
    const std::scoped_lock lock(lock_);
    state_->host.displays = modes;
    state_->host.displayTurns = turns;
}

uint32_t KernelDriver::Answer(uint32_t code, In input, Out output, const EscapeExtras& extras) {
    // Wrong flags are recorded, but the escape is still answered.
    if (!HasFlagOf(code, extras.flags)) journal_.Misuse("an overlay's escape with the flag of another");
    // Anything but a driver request gets command 0, as does a request too short for a header.
    const uint32_t command =
        code == escape::kRequest && input.size() >= Frame::kShort ? FrameOf(input).command : 0;
    const uint32_t status = Respond(code, command, extras.stream, input, output);
    // Comes after Respond, so that the journal has the output with the answer in it. The driver's
    // lock is free again by then.
    if (journal_.recording) {
        journal_.Note(EscapeCall{.code = code,
                                 .command = command,
                                 .input{input.begin(), input.end()},
                                 .output{output.begin(), output.end()},
                                 .extras = extras,
                                 .status = status});
    }
    return status;
}

// For escapes that use one block for both directions. Finds where the input ends by comparing the
// block's length with the table's rows, then continues with the other overload on two views of the
// same memory.
uint32_t KernelDriver::Answer(uint32_t code, Out block, const EscapeExtras& extras) {
    const bool isRequest = code == escape::kRequest;
    const uint32_t key = isRequest && block.size() >= Frame::kShort ? FrameOf(block).command : code;
    const auto rows = isRequest ? std::span<const Request>(kRequests) : std::span<const Request>(kEscapes);
    // If no row fits, the whole block counts as input and the output is empty. Respond then
    // reports the full size as a misuse.
    size_t inputSize = block.size();
    for (const Request& row : rows) {
        // The loop goes on after a match, so the last fitting row decides. A job tag of 99 bytes
        // first matches the row for 67 and then the one for 99, which wins.
        if (row.code != key) continue;
        if (row.outputSize == kNoAnswer) {
            if (row.inputSize <= block.size()) inputSize = row.inputSize;
        } else if (row.outputItemSize != 0 && block.size() > row.inputSize) {
            // When the list is in the output, the input has a fixed size and the rest is room for
            // the answer.
            inputSize = row.inputSize;
        } else if (block.size() >= row.outputSize && row.Takes(block.size() - row.outputSize)) {
            // The output has a fixed size at the end: 200 bytes for kSetState, less 68 of output,
            // leave 132 of input, as its row demands.
            inputSize = block.size() - row.outputSize;
        }
    }
    // Escapes of this code differ in size, but input and output together may have the same size: use the size
    // in the header.
    if (code == mmd::encode_buffer::kEscape && block.size() >= Frame::kShort)
        inputSize = std::min(block.size(), FrameOf(block).bytes + sizeof(Frame::bytes));
    // Each case above keeps inputSize within the block, as first and subspan require.
    return Answer(code, block.first(inputSize), block.subspan(inputSize), extras);
}

// Acts as the user at the control panel. The library learns of the choice when it next asks for
// the states, through TellChoices.
void KernelDriver::Choose(std::string_view row, const UserChoice& choice) {
    mmd::VqName name{};
    // Names are compared as whole arrays, so the rest must be zeros. Longer names are cut to the
    // array's size.
    std::ranges::copy(row.substr(0, name.size()), name.begin());
    const std::scoped_lock lock(lock_);
    const auto state = std::ranges::find(state_->choices, name, &mmd::FeatureState::name);
    if (state == state_->choices.end()) return journal_.Misuse("a choice that the control panel lacks");
    // The fields are set one by one, so the name stays; it is what ties the choice to its row.
    state->enabled = choice.isOn;
    state->level = choice.level;
    state->value = choice.value;
    state->choice = choice.option;
}

// Searches the rows of the latest list, not the choices, so it yields the library's defaults
// rather than what the user has set. The result is a copy and outlives the next list.
std::optional<mmd::FeatureEntry> KernelDriver::FindFeature(std::string_view row) {
    mmd::VqName name{};
    std::ranges::copy(row.substr(0, name.size()), name.begin());
    const std::scoped_lock lock(lock_);
    const auto entry = std::ranges::find(state_->features, name, &mmd::FeatureEntry::name);
    return entry == state_->features.end() ? std::nullopt : std::optional(*entry);
}

// Checks an escape against its row and has it answered. A malformed one is recorded as a misuse
// and refused before the fault plan is asked, so planned failures apply to well-formed escapes
// only.
uint32_t KernelDriver::Respond(uint32_t code, uint32_t command, HostHandle stream, In input, Out output) {
    const bool isRequest = code == escape::kRequest;
    const uint32_t key = isRequest ? command : code;
    const auto rows = isRequest ? std::span<const Request>(kRequests) : std::span<const Request>(kEscapes);
    const auto row = std::ranges::find_if(rows, [&](const Request& candidate) {
        return candidate.code == key && candidate.Takes(input.size()) && candidate.Gives(output.size());
    });
    // The order matters: the words and the header are read at fixed offsets, which exist only once
    // a row has accepted the sizes.
    const bool isWhole = row != rows.end() && row->HasWords(input) &&
                         (!isRequest || (HasRequestFrame(input, row->inputSize) &&
                                         (row->outputSize == kNoAnswer || TellsRoom(command, output))));
    if (!isWhole) {
        std::array<char, 96> text;
        std::snprintf(text.data(), text.size(), "%s 0x%08X with %zu bytes for %zu%s",
                      isRequest ? "driver request" : "escape", key, input.size(), output.size(),
                      row != rows.end() ? " and wrong words" : "");
        // "Wrong words" also covers a bad header or a wrong size in the output block. Without that
        // ending, the code or the sizes are unknown.
        journal_.Misuse(text.data());
        return kRequestRefused;
    }

    std::unique_lock lock(lock_);
    // A planned failure ends the escape here, before the output or the driver's state has changed.
    if (const auto status = faults_.TakeEscapeFailure(key)) return *status;
    if (const FaultPlan::EscapeReply reply = faults_.FindEscapeReply(key)) {
        // The planned reply runs without the lock, so it may take its time or use the driver's
        // other methods. The driver's own state isn't touched.
        lock.unlock();
        return reply(input, output);
    }
    // Must be set under the same lock as the answer, since another device's escape would otherwise
    // replace it in between.
    state_->stream = stream;
    return row->answer(*state_, input, output);
}

}  // namespace sim
