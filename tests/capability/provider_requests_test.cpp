#include "capability/provider_requests.h"

#include <bit>
#include <gtest/gtest.h>

#include "module/process_state.h"
#include "services/bytes.h"
#include "services/escape_block.h"
#include "tests/capability/panel_computer.h"

namespace mmd::provider_requests_test {
namespace {

// An external program, the capability provider, asks the library which features of video quality a GPU has,
// and may change which of them run. Each test calls the library with the records that such a program sends.
// `PanelComputer` is a computer whose user changes rows of the control panel (`Choose`).

/// Kinds of requests: the registration of a callback; queries, and the registration of a table.
constexpr uint32_t kCallback = 1, kTable = 2;
/// Returned values, and results in the record.
constexpr uint32_t kFailed = 0, kOk = 1, kTooSmall = 3;
constexpr int32_t kSuccess = 0, kFailure = -1, kNeedsMoreMemory = -2, kUnwritten = 77;
/// Questions: what the GPU supports; what would run for a video, without or with features that may be too
/// slow; what the user has chosen; the rows of the control panel. Number 6 registers a table, and 7 doesn't
/// exist.
constexpr uint32_t kSupported = 1, kWouldRun = 2, kWouldRunAnyway = 3, kChosen = 4, kSettings = 5,
                   kRegisterTable = 6, kNoQuestion = 7;
/// Numbers of features.
constexpr uint32_t kDeinterlacing = 1, kNoiseReduction = 2;
/// Bytes for an answer.
constexpr uint32_t kEnough = 4096;

/// A record of `kSize` bytes, which begins with the given 32-bit values.
template <size_t kSize>
using Record = EscapeBlock<kSize>;
/// Offsets in a request: the address of its details, and the result, which the library writes.
constexpr size_t kDetails = 20, kResult = 28;

/// A query for features or settings, with a buffer for the answer. `capacity` is the buffer's size that the
/// library is told, and `stream` describes a video for some queries.
class Question {
public:
    Question(uint32_t number, GpuDevice& device, uint32_t capacity = 4096,
             std::initializer_list<uint32_t> stream = {}) {
        // The details begin with the video. Offsets of what follows: size of the buffer for the answer, size
        // of the answer, and address of the buffer.
        constexpr size_t kCapacity = 28, kWritten = 32, kBuffer = 36;
        size_t offset = 0;
        for (const uint32_t word : stream) {
            payload_.Put(offset, word);
            offset += 4;
        }
        payload_.Put(kCapacity, capacity);
        payload_.Put(kBuffer, answer_.data());
        Record<32> record{/*size=*/32, kTable, /*reserved=*/0, number, /*size of the details=*/44};
        record.Put(kDetails, payload_.Bytes().data());
        record.Put(kResult, kUnwritten);
        status = HandleCapabilityProviderRequest(record.Bytes().data(), device, /*processor=*/0);
        result = record.At<int32_t>(kResult);
        written = payload_.At<uint32_t>(kWritten);
    }

    /// The modes of the feature with this number, as bits; 0 if the answer doesn't have it. The answer has 8
    /// bytes for each feature: its number and its modes.
    uint32_t WordOf(uint32_t id) const {
        for (size_t at = 0; at < written; at += 8) {
            if (At<uint32_t>(answer_, at) == id) return At<uint32_t>(answer_, at + 4);
        }
        return 0;
    }
    /// The 32-bit value with the index `word` of the setting that has the number `item`. The answer has 32
    /// bytes for each setting, with the number as the second value.
    uint32_t Setting(uint32_t item, size_t word) const {
        for (size_t at = 0; at < written; at += 32) {
            if (At<uint32_t>(answer_, at + 4) == item) return At<uint32_t>(answer_, at + 4 * word);
        }
        return ~0u;
    }

    uint32_t status = 0;   ///< value that the call has returned
    int32_t result = 0;    ///< in the record
    uint32_t written = 0;  ///< bytes of the answer, or those that it needs

private:
    Record<44> payload_;
    std::array<std::byte, 4096> answer_{};
};

TEST(CapabilityProviderRequests, ListSupportedPredictedAndChosenFeatures) {
    for (const sim::Chip& chip : {sim::kChip141, sim::ChipFor(135, 1)}) {
        PanelComputer computer({.chip = chip});
        const Question supported(kSupported, computer.device);
        EXPECT_EQ(supported.status, kOk);
        EXPECT_EQ(supported.result, kSuccess);
        EXPECT_NE(supported.WordOf(kDeinterlacing), 0u);

        // Questions about a video: the best deinterlacing that may be used, the size, whether it's
        // interlaced, and a reserved value that must be 0.
        constexpr uint32_t kEdgeAdaptive = 8;
        const Question interlaced(kWouldRunAnyway, computer.device, kEnough, {kEdgeAdaptive, 1920, 1080, 1});
        EXPECT_EQ(interlaced.status, kOk);
        EXPECT_NE(interlaced.WordOf(kDeinterlacing), 0u);
        const Question progressive(kWouldRunAnyway, computer.device, kEnough, {kEdgeAdaptive, 1920, 1080, 0});
        EXPECT_EQ(progressive.WordOf(kDeinterlacing), 0u);
        const Question reserved(kWouldRun, computer.device, kEnough, {kEdgeAdaptive, 1920, 1080, 1, 1});
        EXPECT_EQ(reserved.status, kFailed);
        EXPECT_EQ(reserved.result, kFailure);

        constexpr uint32_t kPresetWithNoiseReduction = 1 << 3, kBothModes = 3;
        computer.Choose("Preset", {.option = kPresetWithNoiseReduction});
        EXPECT_EQ(Question(kChosen, computer.device).WordOf(kNoiseReduction), kBothModes)
            << "the user has chosen noise reduction";
    }
}

/// A query for what else could run must not change what applications are offered.
TEST(CapabilityProviderRequests, DoNotChangeTheOfferedFeatures) {
    PanelComputer computer({.chip = sim::ChipFor(130, 20)});
    computer.Show();
    const auto offered = [&] { return computer.manager.QueryAvailable(VqFeature::YuvPcomShaders); };
    ASSERT_EQ(offered(), 0u);
    constexpr uint32_t kEdgeAdaptive = 8, kIsInterlaced = 1;
    EXPECT_EQ(Question(kWouldRunAnyway, computer.device, kEnough, {kEdgeAdaptive, 1920, 1080, kIsInterlaced})
                  .status,
              kOk);
    EXPECT_EQ(offered(), 0u);
}

TEST(CapabilityProviderRequests, ListTheSettingsOfTheDetailedControlPanel) {
    // Numbers of rows. On some GPUs, noise reduction belongs to the group for scaling.
    constexpr uint32_t kMethod = 21, kNoiseStrength = 16, kNoiseStrengthInScaling = 48;
    constexpr size_t kKind = 2, kValue = 3;  // indices in a row's record
    constexpr uint32_t kChoice = 2;          // a row with one of several options
    // The simple panel lists no rows.
    PanelComputer simple({.chip = sim::kChip141});
    EXPECT_EQ(Question(kSettings, simple.device).status, kOk);
    EXPECT_EQ(Question(kSettings, simple.device).written, 0u);

    // In the detailed one, the user chooses a method of deinterlacing, and more than the highest strength.
    PanelComputer computer({.chip = sim::kChip141, .settings = {kDetailedPanel}});
    constexpr uint32_t kAdaptive = 1 << 3;  // a bit for each method
    const bool isInScaling = computer.FlagsOf("SRDeNoise") == FeatureEntry::kOffered;
    computer.Choose("DeintMethod", {.option = kAdaptive});
    computer.Choose(isInScaling ? "SRDNStrength" : "DNStrength", {.value = 300});
    const Question settings(kSettings, computer.device);
    EXPECT_EQ(settings.status, kOk);
    EXPECT_EQ(settings.Setting(kMethod, kKind), kChoice);
    EXPECT_EQ(settings.Setting(kMethod, kValue), kAdaptive);
    const uint32_t strength =
        settings.Setting(isInScaling ? kNoiseStrengthInScaling : kNoiseStrength, kValue);
    EXPECT_EQ(std::bit_cast<float>(strength), 100) << "the highest strength";
    const Question small(kSettings, computer.device, /*capacity=*/64);
    EXPECT_EQ(small.status, kTooSmall);
    EXPECT_EQ(small.result, kNeedsMoreMemory);
    EXPECT_EQ(small.written, 72u * 32) << "72 rows of 32 bytes";
}

TEST(CapabilityProviderRequests, RegisterACallbackOrATable) {
    PanelComputer computer({.chip = sim::kChip141});
    CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    constexpr uint32_t kProcessor = 5;  // number of a video processor
    const auto handle = [&](auto& record) {
        return HandleCapabilityProviderRequest(record.Bytes().data(), computer.device, kProcessor);
    };
    // A callback is at byte 12 of the request, after its size, kind and a reserved value.
    Record<28> callback{28, kCallback};
    callback.Put<CapabilityCallback>(12, [](void*, uint32_t, uint32_t, uint8_t, uint8_t) { return 1u; });
    EXPECT_EQ(handle(callback), kOk);
    EXPECT_TRUE(provider.IsActive());

    // A table is registered with a record of its own, to which the library writes the numbers of the
    // processor and of its device.
    Record<24> table;
    constexpr size_t kProcessorNumber = 16, kDeviceNumber = 20;  // offsets in that record
    Record<32> request{/*size=*/32, kTable, /*reserved=*/0, kRegisterTable, /*size of the details=*/24};
    request.Put(kDetails, table.Bytes().data());
    EXPECT_EQ(handle(request), kOk);
    EXPECT_FALSE(provider.IsActive()) << "a table without a callback ends the registration";
    EXPECT_EQ(table.At<uint32_t>(kProcessorNumber), kProcessor);
    EXPECT_EQ(table.At<uint32_t>(kDeviceNumber), computer.device.SerialNumber());
}

TEST(CapabilityProviderRequests, FailIfTooShortOrUnknown) {
    PanelComputer computer({.chip = sim::kChip141});
    struct Case {
        uint32_t size, type, question;  ///< of the request; callbacks have 28 bytes, all others 32
        int32_t result;                 ///< in the record, which isn't written if its size or type is wrong
    };
    constexpr uint32_t kNoType = 3;
    for (const Case& c : {Case{8, kTable, kSupported, kUnwritten}, Case{31, kTable, kSupported, kUnwritten},
                          Case{32, kTable, kNoQuestion, kFailure}, Case{32, kTable, 0, kFailure},
                          Case{27, kCallback, 0, kUnwritten}, Case{32, kNoType, kSupported, kUnwritten}}) {
        Record<44> payload;
        Record<32> record{c.size, c.type, /*reserved=*/0, c.question, /*size of the details=*/44};
        record.Put(kDetails, payload.Bytes().data());
        record.Put(kResult, kUnwritten);
        EXPECT_EQ(HandleCapabilityProviderRequest(record.Bytes().data(), computer.device, 0), kFailed);
        EXPECT_EQ(record.At<int32_t>(kResult), c.result) << c.size << ' ' << c.question;
    }
    EXPECT_EQ(HandleCapabilityProviderRequest(nullptr, computer.device, 0), kFailed);
    const Question small(kSupported, computer.device, /*capacity=*/240);
    EXPECT_EQ(small.status, kTooSmall);
    EXPECT_EQ(small.result, kNeedsMoreMemory);
    EXPECT_EQ(small.written, 248u) << "31 features of 8 bytes";
}

}  // namespace
}  // namespace mmd::provider_requests_test
