/*
 * Describes to `SessionProperties` what an analysis session can be told. A table built at compile
 * time gives the limits that hold for each property alone, and two rules add limits that depend on
 * the standard chosen in the same session. `kDescription` joins both.
 */
#include "encode/newer/settings/analysis_properties.h"

#include <array>

namespace mmd {
namespace {

/// Each row has the property's number, when it can be set, its initial value, and either its choices or its
/// minimum and maximum. Applications get the choices in this order. Properties without a name are tuning
/// values whose meaning only the engine knows.
constexpr auto kAnalysisProperties = [] {
    using enum AnalysisProperty::Id;
    // Of the rows that name one of these, just `kOutputParts` and `kQp` can change while the
    // session runs. Handles and signed ranges pass neither.
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle;
    // 64 bits wide, so that 4294967295 stays positive as the upper limit of properties 39 to 46.
    constexpr int64_t kMost = UINT32_MAX;
    // For example, `kQp` begins at 26 and takes 0 to 51. An initial value needn't be the first
    // choice: `kMode` begins at 2, which is listed second.
    return std::array{
        Range(kWidth, kIdle, 1920, 192, 4096),
        Range(kHeight, kIdle, 1088, 128, 2176),
        Choice(kGranularity, kIdle, 1, {1, 2, 3, 4}),
        Choice(kSessionLevel, kIdle, 0, {0, 1, 2}),
        Range(kOutputParts, kAlways, 0, 0, 15),
        HandleOf(kInputPicture),
        HandleOf(kSecondPicture),
        HandleOf(kOutputBuffer),
        Choice(kStandard, kIdle, 0, {0, 1}),
        Range(kQp, kAlways, 26, 0, 51),
        Choice(kMode, kIdle, 2, {0, 2, 1, 3, 4, 5}),
        Flag(kSessionFlag11, kIdle, false),
        Flag(kEncodeFlag12, kIdle, false),
        Flag(kSessionFlag13, kIdle, true),
        Flag(kSessionFlag14, kIdle, false),
        Flag(15, kIdle, false),
        Flag(16, kIdle, true),
        Flag(17, kIdle, true),
        Flag(18, kIdle, true),
        Range(19, kIdle, 4, 1, 255),
        Range(20, kIdle, 4, 1, 255),
        Range(21, kIdle, 8, 2, 255),
        Range(22, kIdle, 8, 2, 255),
        Range(23, kIdle, 12, 2, 255),
        Range(24, kIdle, 12, 2, 255),
        Range(25, kIdle, 16, 4, 255),
        Range(26, kIdle, 16, 4, 255),
        Choice(27, kIdle, 2, {2, 1, 0}),
        Range(28, kIdle, 0, 0, 65536),
        Range(29, kIdle, 0, 0, 65536),
        Range(30, kIdle, 0, 0, 65536),
        Range(31, kIdle, 0, 0, 65536),
        Flag(32, kIdle, false),
        Flag(33, kIdle, false),
        Flag(34, kIdle, false),
        Flag(35, kIdle, false),
        Flag(36, kIdle, false),
        Flag(kHevcFlag37, kIdle, false),
        Flag(kHevcFlag38, kIdle, false),
        Range(39, kIdle, 4, 1, kMost),
        Range(40, kIdle, 4, 1, kMost),
        Range(41, kIdle, 16, 1, kMost),
        Range(42, kIdle, 16, 1, kMost),
        Range(43, kIdle, 4, 1, kMost),
        Range(44, kIdle, 4, 1, kMost),
        Range(45, kIdle, 16, 1, kMost),
        Range(46, kIdle, 16, 1, kMost),
        Range(47, kIdle, 0, 0, 65536),
        Flag(48, kIdle, false),
        Range(49, kIdle, 0, 0, 3),
        Flag(50, kIdle, false),
        Flag(51, kIdle, false),
        SignedRange(52, -512, 511),
        SignedRange(53, -512, 511),
        Flag(54, kIdle, false),
    };
}();
// Fails the build if a row is missing or surplus. Swapped rows would pass, as only the number of
// rows is compared.
static_assert(kAnalysisProperties.size() == AnalysisProperty::kCount);

// Reads the standard at each call, so what the rules allow changes with it: with HEVC, granularity
// 4 passes and mode 5 doesn't. The initial granularity 1 and mode 2 pass with either standard.
bool IsHevc(const SessionProperties& session) {
    return session.Value(AnalysisProperty::kStandard) == AnalysisProperty::kHevc;
}

/// Which values depend on the standard: only HEVC has granularity 4, and only H.264 the modes 4 and 5.
constexpr PropertyRule kAnalysisRules[] = {
    {.id = AnalysisProperty::kGranularity,
     .allows = [](const SessionProperties& session,
                  uint32_t granularity) { return granularity != 4 || IsHevc(session); }},
    {.id = AnalysisProperty::kMode,
     .allows = [](const SessionProperties& session,
                  uint32_t mode) { return (mode != 4 && mode != 5) || !IsHevc(session); }},
};

}  // namespace

// `constinit` guarantees that this is ready before any code runs, so static objects of other files
// can use it too.
constinit const SessionProperties::Description AnalysisProperty::kDescription{
    .properties = kAnalysisProperties, .rules = kAnalysisRules};

}  // namespace mmd
