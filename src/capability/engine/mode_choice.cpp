#include <algorithm>
#include <bit>

#include "capability/engine/activity_list.h"
#include "capability/engine/mode_selector.h"
#include "capability/engine/record_modes.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/model/capability_class.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "capability/sysinfo/user_choices.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

// How the `ModeSelector` chooses among a GPU's use cases. A use case (`CapabilityRecord`) says in which modes
// features run for certain streams, and what that needs. Modes are bit masks, in which 0 is off.

using Paths = ModeSelector::Paths;
using Situation = ModeSelector::Situation;

// Bits of a use case's `displayFlags`: frames drawn by shaders, frames composed by kernels, stereo displays,
// and videos from the internet by their `OutputKind`.
constexpr uint32_t kShaderDisplays = 7, kPcomDisplay = 8, kStereoDisplay = 16;
constexpr uint32_t kInternetDisplays[] = {0, 32, 64};

/// Whether the use case is for frames that are made in one of these ways: composed by kernels, or otherwise.
bool IsForPaths(const CapabilityRecord& record, Paths paths) {
    const uint32_t flags = record.mode.displayFlags, wanted = static_cast<uint32_t>(paths);
    constexpr uint32_t kOtherDisplays = kShaderDisplays | 32 | 64;  // 32, 64: videos from the internet
    // `Paths` has bit 0 for `Pcom` and bit 1 for `Others`.
    return ((wanted & 1) && (flags & kPcomDisplay)) || ((wanted & 2) && (flags & kOtherDisplays));
}

/// Checks whether use cases allow the present displays, which take some of the memory's bandwidth.
class DisplayLoad {
public:
    explicit DisplayLoad(const GpuFacts& gpu)
        : isComposed_(gpu.isComposed),
          isPlain_(gpu.CountDisplays() == 1 && !gpu.HasScaledDesktop()),
          pixels_(gpu.HasScaledDesktop() ? gpu.desktopArea : gpu.CountDisplays() * gpu.GetLargestDisplay()) {}

    /// Refuses use cases with `gateWord` 0 if desktop composition is on, and those for smaller displays. A
    /// single unscaled display has a limit of its own. Why a missing limit refuses all displays isn't known.
    bool IsAllowed(const CapabilityRecord& record) const {
        if (isComposed_ && record.mode.gateWord == 0) return false;
        const uint32_t width = isPlain_ ? record.features.maxResWidth : record.mode.maxWidth;
        const uint32_t height = isPlain_ ? record.features.maxResHeight : record.mode.maxHeight;
        const bool hasLimit = width != kCapabilityAny && height != kCapabilityAny;
        return pixels_ <= (hasLimit ? uint64_t{width} * height : 0);
    }

private:
    bool isComposed_;  ///< desktop composition is on
    bool isPlain_;     ///< there is one display, which shows the desktop in its own size
    uint64_t pixels_;  ///< of the desktop or of all displays
};

/// The decode classes of the streams: bits for codec, SD or HD, and interlaced or not. HD streams come first,
/// as in use cases. If the shown video is SD (`isSdShown`), SD streams also fit use cases for HD.
std::vector<uint32_t> ClassesOf(const std::vector<ActivityList::Stream>& streams, bool isInterlaced,
                                bool isSdShown) {
    std::vector<uint32_t> classes;
    for (const ActivityList::Stream& stream : streams)
        classes.push_back(DecodeClassesOf(stream.codec, stream.coded.width, stream.coded.height));
    for (size_t i = 0; i < classes.size(); ++i) {
        if (classes[i] & decode_class::kHighDefinition) continue;
        for (size_t last = classes.size(); last-- > i + 1;) {
            if (!(classes[last] & decode_class::kHighDefinition)) continue;
            std::swap(classes[i], classes[last]);
            break;
        }
    }
    for (uint32_t& each : classes) {
        // Some codecs have no interlaced class. If the shown video is interlaced, they count as H.264.
        const bool hasInterlaced = (each & (decode_class::kInterlaced | decode_class::kUhd)) != 0;
        if (isInterlaced && each != 0 && !hasInterlaced)
            each = decode_class::kH264[(each & decode_class::kHighDefinition) != 0 ? 2 : 0];  // HD or SD
        each &= isInterlaced ? decode_class::kInterlaced : decode_class::kProgressive;
        if (isSdShown && !(each & decode_class::kHighDefinition)) each |= HighDefinitionClassOf(each);
    }
    return classes;
}

/// Checks whether a use case fits the situation: the displays, the power and the frame rate. If there is a
/// description of what is shown (`shown` isn't null), it also has to fit the streams.
class StreamMatch {
public:
    StreamMatch(const Situation& situation, const Settings& settings, const DecisionInputs* shown)
        : situation_(situation), settings_(settings), shown_(shown), load_(situation.gpu) {
        if (!shown) return;
        pixels_ = uint64_t{shown->main.width} * shown->main.height;
        const bool isSd = pixels_ > 0 && pixels_ <= kLargestSdPicture;
        classes_ = ClassesOf(situation.streams.Streams(), shown->isInterlaced, isSd);
    }

    bool operator()(const CapabilityRecord& record) const {
        if (situation_.choices.overridesModel) return true;
        return load_.IsAllowed(record) && (!shown_ || (DecodesStreams(record) && IsForDisplay(record))) &&
               IsForPower(record.mode.powerState) && IsForRate(record);
    }

private:
    /// Whether the use case is for these decode streams; without any, for pictures of the shown size. Small
    /// videos from the internet also fit a class of their own. No use case is for more than two streams.
    bool DecodesStreams(const CapabilityRecord& record) const {
        constexpr uint32_t kAlone = 1, kBesideDecoding = 2;  // `decodeType`: without, with streams
        const FeaturePart& features = record.features;
        if (classes_.empty()) return (features.decodeType & kAlone) && ShowsPicture(features.decode);
        if (!(features.decodeType & kBesideDecoding)) return false;
        constexpr uint64_t kSmallPicture = 640 * 368;
        const bool isSmallInternet =
            !shown_->isInterlaced && shown_->internetVideoMode != 0 && pixels_ <= kSmallPicture;
        if (!(classes_[0] & features.decode) &&
            !(isSmallInternet && (features.decode & decode_class::kSmallInternet)))
            return false;
        return classes_.size() < 2 || (classes_[1] & features.decodeSecond);
    }

    /// Whether a use case with these decode classes is for the shown video, which the GPU hasn't decoded.
    bool ShowsPicture(uint32_t decode) const {
        using namespace decode_class;
        if (pixels_ == 0) return true;
        if (pixels_ <= kLargestSdPicture)
            return decode & (shown_->isInterlaced ? kSdInterlaced : kSdProgressive);
        if (pixels_ <= kLargestHdPicture)
            return decode & (shown_->isInterlaced ? kHdInterlaced : kHdProgressive);
        return pixels_ <= kLargestUhdPicture && !shown_->isInterlaced && (decode & kUhd);
    }

    /// Whether the use case is for frames that are made like this one: by shaders or kernels, stereo or not.
    bool IsForDisplay(const CapabilityRecord& record) const {
        const uint32_t flags = record.mode.displayFlags, kind = shown_->internetVideoMode;
        // Two capability classes have separate use cases for videos from the internet, by their `OutputKind`.
        const bool isInternetClass = record.mode.classId == 41 || record.mode.classId == 42;
        uint32_t needed = shown_->usesPcom ? kPcomDisplay : kShaderDisplays;
        if (isInternetClass && !settings_.IsOn(Setting::ForceInternetVQ) && (kind == 1 || kind == 2))
            needed = kInternetDisplays[kind];
        return (flags & needed) && (!shown_->isStereo || (flags & kStereoDisplay));
    }

    /// Whether the use case may run with the present power. `state` is its `powerState`: 1 is for full power
    /// or for users who let all features run on battery, the others are only for battery.
    bool IsForPower(uint32_t state) const {
        enum : uint32_t { Nothing = 0, Everything = 1, OnlyStabilization = 2 };
        if (state == kCapabilityAny) return true;
        if (situation_.hasFullPower) return state == Everything;
        switch (situation_.choices.batteryMode) {
            case UserChoices::BatteryMode::StabilizationOnly:
                return state == OnlyStabilization;
            case UserChoices::BatteryMode::All:
                return state == Everything;
            default:
                // On some GPUs, the control panel offers stabilisation although it doesn't run for a video.
                return state == Nothing || (!shown_ && situation_.hasNewPrograms &&
                                            state == OnlyStabilization && situation_.gpu.hasOwnProcessor);
        }
    }

    /// Use cases of newer GPUs (capability classes from 58 on) may have a highest frame rate.
    bool IsForRate(const CapabilityRecord& record) const {
        if (record.mode.classId < 58 || record.features.maxFps == 0) return true;
        const auto forced = OverrideOf(settings_, Setting::FrameRateEstimateForceFps);
        return forced.value_or(situation_.frameRate) <= record.features.maxFps;
    }

    const Situation& situation_;
    const Settings& settings_;
    const DecisionInputs* shown_;  ///< null while nothing is shown
    DisplayLoad load_;
    uint64_t pixels_ = 0;            ///< of the main stream
    std::vector<uint32_t> classes_;  ///< see `ClassesOf`
};

/// Whether the use case stabilises in the wanted mode. That only works for a single stream that shaders draw,
/// and with the older kind only if it's progressive.
bool StabilizesAsWanted(uint32_t wanted, const CapabilityRecord& record, const DecisionInputs& shown,
                        size_t streams) {
    const uint32_t shake = record.features.cameraShake;
    const Stabilization kind = StabilizationOf(record.mode.classId);
    if (kind == Stabilization::None || shown.usesPcom || streams > 1) return false;
    if (kind == Stabilization::Older && shown.isInterlaced) return false;
    return shake == wanted || (kind == Stabilization::Newer && (shake & ShakeModes::kNewerLast));
}

/// Whether the use case runs the most important of four features that need use cases of their own: the first
/// one of stabilisation, `Smrhd`, frame rate conversion and super resolution that is wanted.
bool FitsWanted(const FeatureModes& wanted, const CapabilityRecord& record, const DecisionInputs& shown,
                size_t streams) {
    const FeaturePart& features = record.features;
    const auto modeOf = [&](VqFeature feature) { return wanted.IsSet(feature) ? wanted[feature] : 0; };
    if (const uint32_t shake = modeOf(VqFeature::CameraShake))
        return StabilizesAsWanted(shake, record, shown, streams);
    if (const uint32_t smrhd = modeOf(VqFeature::Smrhd)) return features.smrhd == smrhd;
    if (const uint32_t rate = modeOf(VqFeature::FrameRateConv)) return (features.frameRateConv & rate) != 0;
    return modeOf(VqFeature::SuperRes) != 0;  // then any use case fits; why isn't known
}

/// Sorts use cases by how much they run. Those with the stabilisation mode 2 (`kNewer`) are above those with
/// mode 4 (`kNewerLast`), whatever else they run.
struct Rank {
    uint32_t kind = 0;    ///< the mode of stabilisation
    uint64_t weight = 0;  ///< the sum of the other modes

    bool IsAbove(const Rank& other) const {
        if (kind == 2 && other.kind == 4) return true;
        return !(kind == 4 && other.kind == 2) && weight > other.weight;
    }
};

/// Adds up the modes, since higher ones do more; all modes of denoising, frame rate conversion and
/// stabilisation count as 1. Deinterlacing only counts for interlaced streams.
Rank RankOf(const FeaturePart& features, bool isInterlaced) {
    const auto value = [](uint32_t word) { return word != kCapabilityAny ? word : 0; };
    Rank rank;
    if (isInterlaced)
        rank.weight = uint64_t{std::bit_floor(value(features.deinterlace))} + value(features.pulldown);
    rank.weight += value(features.denoise) != 0;
    rank.weight += value(features.frameRateConv) != 0;
    for (const auto word :
         {&FeaturePart::scaling, &FeaturePart::detailEnhance, &FeaturePart::colorVibrance,
          &FeaturePart::dynamicContrast, &FeaturePart::fleshtoneEnhance, &FeaturePart::trueWhite,
          &FeaturePart::comprArtifRemov, &FeaturePart::lcdOverdrive, &FeaturePart::blueStretch,
          &FeaturePart::staticGamma, &FeaturePart::dynamicRange, &FeaturePart::mosquitoNR,
          &FeaturePart::deblock, &FeaturePart::decodeTile, &FeaturePart::superRes, &FeaturePart::colorStretch,
          &FeaturePart::holisticAdapt, &FeaturePart::falseContour}) {
        rank.weight += value(features.*word);
    }
    rank.kind = value(features.cameraShake);
    rank.weight += rank.kind != 0;
    return rank;
}

/// Finds the best use case of a group: the first one of the highest rank.
struct Best {
    void Offer(const CapabilityRecord& other, const Rank& otherRank) {
        if (record && !otherRank.IsAbove(rank)) return;
        record = &other;
        rank = otherRank;
    }

    const CapabilityRecord* record = nullptr;
    Rank rank;
};

void AddFeature(VqFeature feature, const FeatureModes& from, FeatureModes& modes) {
    if (from.IsSet(feature)) modes.Set(feature, modes[feature] | from[feature]);
}

/// Whether a decode stream is larger than SD; without any stream, whether the shown video is.
bool HasLargeStream(const std::vector<ActivityList::Stream>& streams, const DecisionInputs& shown) {
    const auto isLarge = [](uint32_t width, uint32_t height) {
        return uint64_t{width} * height > kLargestSdPicture;
    };
    if (streams.empty()) return isLarge(shown.main.width, shown.main.height);
    return std::ranges::any_of(streams, [&](const ActivityList::Stream& stream) {
        return isLarge(stream.coded.width, stream.coded.height);
    });
}

EngineClocks ClocksOf(const ModePart& mode) {
    const auto clock = [](uint32_t needed) { return needed != kCapabilityAny ? needed : 0; };
    return {clock(mode.engineClockMHz), clock(mode.memoryClockMHz)};
}

}  // namespace

/// Has `collect` combine the modes of use cases, and returns them; empty if no use case fits. For each table,
/// `collect` first gets the candidates (`usable` 1 to 3) and, only if none of these fits, the other use cases
/// (`usable` 0). Where both tables have modes of a feature, those of the second one count.
std::optional<FeatureModes> ModeSelector::Collect(const Collector& collect) const {
    std::optional<FeatureModes> all;
    for (const Records& table : tables_) {
        for (const bool areCandidates : {true, false}) {
            RecordList records;
            for (const CapabilityRecord& record : table) {
                const bool isCandidate = record.mode.usable != 0;
                if (isCandidate == areCandidates && record.mode.usable <= 3) records.push_back(&record);
            }
            FeatureModes modes;
            if (records.empty() || !collect(records, modes)) continue;
            if (!all) all.emplace();
            CopySetModes(modes, *all);
            break;
        }
    }
    const bool hasRecords = std::ranges::any_of(tables_, [](const Records& table) { return !table.empty(); });
    if (!all && hasRecords) TracePoint(TraceCategory::CapabilityEngine);
    return all;
}

// The next two combine use cases that are compatible with the wanted modes. For the control panel
// (`Paths::All`), others count as well, so that one choice doesn't remove others from its list.

/// Combines the modes of all use cases for these paths.
FeatureModes ModeSelector::GetSupportedModes(Paths paths, const FeatureModes& wanted,
                                             const GpuFacts& gpu) const {
    const DisplayLoad load(gpu);
    const auto collect = [&](const RecordList& records, FeatureModes& modes) {
        if (model_) {  // has a single set of supported modes
            TakeModes(model_->SupportedFeatures(), modes);
            return true;
        }
        FeatureModes others;  // of incompatible use cases
        bool isAnyCompatible = false, isAnyTaken = false;
        for (const CapabilityRecord* record : records) {
            // Use cases with a 2 add no supported modes; why isn't known.
            if (!IsForPaths(*record, paths) || record->mode.usable == 2) continue;
            // For other paths, displays only limit what is available.
            if (paths == Paths::Pcom && !load.IsAllowed(*record)) continue;
            const bool isCompatible = IsCompatible(wanted, *record);
            if (isCompatible || paths == Paths::All) AddModes(*record, modes);
            if (!isCompatible) AddModes(*record, others);
            isAnyCompatible |= isCompatible;
            isAnyTaken = true;
        }
        if (!isAnyTaken) return false;
        if (!isAnyCompatible) {
            modes = others;
        } else {
            // What can be decoded, and by filters of other makers (`Smrhd`), doesn't depend on wanted modes.
            using enum VqFeature;
            const bool isProgressive = !(modes[Decode1stStream] & decode_class::kInterlaced);
            for (const VqFeature feature : {Decode1stStream, Decode2ndStream, Smrhd})
                AddFeature(feature, others, modes);
            if (isProgressive) AddFeature(Deinterlace, others, modes);
        }
        // A GPU that decodes progressive streams also decodes interlaced ones, even without a use case.
        uint32_t& decode = modes[VqFeature::Decode1stStream];
        if ((decode & decode_class::kProgressive) && !(decode & decode_class::kInterlaced))
            decode |= decode_class::kInterlaced;
        return true;
    };
    return Collect(collect).value_or(FeatureModes{});
}

/// Combines the modes of the use cases for these paths that fit the present power and displays.
FeatureModes ModeSelector::GetAvailableModes(Paths paths, const FeatureModes& wanted,
                                             const Situation& situation) const {
    const StreamMatch match(situation, settings_, /*shown=*/nullptr);
    const auto collect = [&](const RecordList& records, FeatureModes& modes) {
        FeatureModes others;  // of incompatible use cases
        bool isAnyCompatible = false, isAnyTaken = false;
        for (const CapabilityRecord* record : records) {
            if (!IsForPaths(*record, paths) || !match(*record)) continue;
            const bool isCompatible = IsCompatible(wanted, *record);
            if (isCompatible || paths == Paths::All) AddModes(*record, modes);
            if (!isCompatible) AddModes(*record, others);
            isAnyCompatible |= isCompatible;
            isAnyTaken = true;
        }
        if (!isAnyCompatible) {
            modes = others;
        } else if (!(modes[VqFeature::Decode1stStream] & decode_class::kInterlaced)) {
            // Use cases for progressive streams don't deinterlace, so the others say which methods there are.
            AddFeature(VqFeature::Deinterlace, others, modes);
        }
        return isAnyTaken;
    };
    return Collect(collect).value_or(FeatureModes{});
}

/// Prefers use cases that run the most important wanted feature, then compatible ones, then any that fit the
/// streams. Of several, the one that runs most is chosen.
ModeSelector::Choice ModeSelector::ChooseCurrentModes(const FeatureModes& wanted, const DecisionInputs& shown,
                                                      const Situation& situation) const {
    const StreamMatch match(situation, settings_, &shown);
    const auto streams = situation.streams.Streams();
    Choice choice;
    const auto collect = [&](const RecordList& records, FeatureModes& modes) {
        Best fitting, compatible, other;
        for (const CapabilityRecord* record : records) {
            if (!match(*record)) continue;
            const Rank rank = RankOf(record->features, shown.isInterlaced);
            if (FitsWanted(wanted, *record, shown, streams.size())) {
                fitting.Offer(*record, rank);
            } else {
                (IsCompatible(wanted, *record) ? compatible : other).Offer(*record, rank);
            }
        }
        const CapabilityRecord* best = fitting.record ? fitting.record : compatible.record;
        if (!best) best = other.record;
        if (!best) return false;
        TakeModes(*best, modes);
        choice.clocks = ClocksOf(best->mode);
        // Older GPUs are too slow for better scaling of large pictures.
        constexpr uint32_t kFirstStrongFamily = 120;
        if (situation.gpu.family < kFirstStrongFamily && HasLargeStream(streams, shown))
            modes[VqFeature::Scaling] = 0;
        return true;
    };
    if (const auto modes = Collect(collect)) {
        choice.modes = *modes;
        CutToWanted(wanted, choice.modes);
    }
    return choice;
}

/// Finds the use case with this number, and returns its modes.
FeatureModes ModeSelector::DescribeMode(uint32_t pipelineId) const {
    FeatureModes modes;
    for (const Records& table : tables_) {
        const auto record = std::ranges::find_if(
            table, [=](const CapabilityRecord& each) { return each.mode.recordKind == pipelineId; });
        if (record == table.end()) continue;
        TakeModes(*record, modes);
        break;
    }
    return modes;
}

/// Collects the modes of stabilisation from all candidates, the use cases whose `usable` is 1 to 3.
FeatureModes ModeSelector::GetSummary() const {
    FeatureModes modes;
    for (const Records& table : tables_) {
        for (const CapabilityRecord& record : table) {
            const uint32_t shake = record.features.cameraShake;
            if (record.mode.usable != 0 && record.mode.usable <= 3 && shake != kCapabilityAny)
                modes.Set(VqFeature::CameraShake, modes[VqFeature::CameraShake] | shake);
        }
    }
    return modes;
}

}  // namespace mmd
