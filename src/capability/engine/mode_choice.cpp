// How the `ModeSelector` chooses among a GPU's use cases. A use case (`CapabilityRecord`) says in which modes
// features run for certain streams, and what that needs. Modes are bit masks, in which 0 is off.

#include <algorithm>
#include <bit>

#include "capability/engine/activity_list.h"
#include "capability/engine/mode_selector.h"
#include "capability/engine/record_modes.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/model/capability_class.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "capability/model/model_tables.h"
#include "capability/sysinfo/user_choices.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

using Paths = ModeSelector::Paths;
using Situation = ModeSelector::Situation;

/// Bits of a use case's `displayFlags`: the frames that it is for.
enum FrameKind : uint32_t {
    kByShaders = 1 | 2 | 4,  ///< drawn by shaders; what distinguishes the three bits isn't known
    kByKernels = 8,          ///< composed by kernels of several streams ("PCOM")
    kForStereo = 16,
    kInternetYuv = 32,  ///< videos from the internet on a YUV target
    kInternetRgb = 64,  ///< videos from the internet on an RGB target
};

/// Whether the use case is for frames that kernels compose (`Pcom`), for frames that are made otherwise
/// (`Others`), or for any of these (`All`).
bool IsForPaths(const CapabilityRecord& record, Paths paths) {
    const uint32_t flags = record.mode.displayFlags;
    const bool isForPcom = (flags & kByKernels) != 0;
    const bool isForOthers = (flags & (kByShaders | kInternetYuv | kInternetRgb)) != 0;
    return (isForPcom && paths != Paths::Others) || (isForOthers && paths != Paths::Pcom);
}

/// Checks whether use cases allow the present displays, which take some of the memory's bandwidth.
class DisplayLoad {
public:
    explicit DisplayLoad(const GpuFacts& gpu)
        : isDesktopComposed_(gpu.isComposed),
          isSingleUnscaled_(gpu.CountDisplays() == 1 && !gpu.HasScaledDesktop()),
          pixels_(gpu.HasScaledDesktop() ? gpu.desktopArea : gpu.CountDisplays() * gpu.GetLargestDisplay()) {}

    /// Returns false if the system composes the desktop and the use case doesn't allow that (`gateWord` 0),
    /// or if the displays have more pixels than it allows. A single unscaled display has a limit of its own:
    /// the largest frame that kernels compose. A missing limit rules out all displays.
    bool IsAllowed(const CapabilityRecord& record) const {
        if (isDesktopComposed_ && record.mode.gateWord == 0) return false;
        const uint32_t width = isSingleUnscaled_ ? record.features.maxResWidth : record.mode.maxWidth;
        const uint32_t height = isSingleUnscaled_ ? record.features.maxResHeight : record.mode.maxHeight;
        const bool hasLimit = width != kCapabilityAny && height != kCapabilityAny;
        return pixels_ <= (hasLimit ? uint64_t{width} * height : 0);
    }

private:
    bool isDesktopComposed_;
    bool isSingleUnscaled_;  ///< there is one display, which shows the desktop in its own size
    uint64_t pixels_;        ///< of a scaled desktop; else of all displays, each counted as the largest
};

bool IsHd(uint32_t classes) { return (classes & decode_class::kHighDefinition) != 0; }

/// Moves HD streams before SD streams, as use cases for two streams list them in this order.
void MoveHdFirst(std::vector<uint32_t>& classes) {
    for (size_t i = 0; i < classes.size(); ++i) {
        if (IsHd(classes[i])) continue;
        for (size_t last = classes.size() - 1; last > i; --last) {
            if (!IsHd(classes[last])) continue;
            std::swap(classes[i], classes[last]);
            break;
        }
    }
}

/// The decode classes of the streams, HD streams first. A class is a bit for a codec, for SD or HD, and for
/// interlaced or progressive streams. All streams count as interlaced if the shown video is.
std::vector<uint32_t> ClassesOf(const std::vector<ActivityList::Stream>& streams, bool isInterlaced,
                                bool isSdShown) {
    std::vector<uint32_t> classes;
    for (const ActivityList::Stream& stream : streams)
        classes.push_back(DecodeClassesOf(stream.codec, stream.coded.width, stream.coded.height));
    MoveHdFirst(classes);
    for (uint32_t& each : classes) {
        // Some codecs have no interlaced class, so their streams count as H.264. UHD is never interlaced.
        const bool hasInterlaced = (each & (decode_class::kInterlaced | decode_class::kUhd)) != 0;
        if (isInterlaced && each != 0 && !hasInterlaced) {
            const auto [sdInterlaced, sdProgressive, hdInterlaced, hdProgressive] = decode_class::kH264;
            each = IsHd(each) ? hdInterlaced : sdInterlaced;
        }
        each &= isInterlaced ? decode_class::kInterlaced : decode_class::kProgressive;
        // While an SD video is shown, use cases for HD will do for SD streams, too.
        if (isSdShown && !IsHd(each)) each |= HighDefinitionClassOf(each);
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
        if (situation_.choices.overridesModel) return true;  // the user wants features even if they are slow
        return load_.IsAllowed(record) && (!shown_ || (IsForStreams(record) && IsForFrame(record))) &&
               IsForPower(record.mode.powerState) && IsForRate(record);
    }

private:
    /// Whether the use case is for the streams that are decoded. Without any, it has to be for the shown
    /// video. Only the first two streams are tested, as use cases are for no more.
    bool IsForStreams(const CapabilityRecord& record) const {
        const FeaturePart& features = record.features;
        if (classes_.empty()) return (features.decodeType & kWithoutDecoding) && IsForVideo(features.decode);
        if (!(features.decodeType & kBesideDecoding)) return false;
        // Small videos from the internet have a class of their own, whatever their codec.
        constexpr uint64_t kSmallPicture = 640 * 368;
        const bool isSmallInternet =
            !shown_->isInterlaced && shown_->internetVideoMode != 0 && pixels_ <= kSmallPicture;
        const uint32_t first = classes_[0] | (isSmallInternet ? decode_class::kSmallInternet : 0);
        return (first & features.decode) && (classes_.size() < 2 || (classes_[1] & features.decodeSecond));
    }

    /// Whether these decode classes of a use case fit size and scan of the shown video, with any codec.
    bool IsForVideo(uint32_t decode) const {
        using namespace decode_class;
        if (pixels_ == 0) return true;
        if (pixels_ <= kLargestSdPicture)
            return decode & (shown_->isInterlaced ? kSdInterlaced : kSdProgressive);
        if (pixels_ <= kLargestHdPicture)
            return decode & (shown_->isInterlaced ? kHdInterlaced : kHdProgressive);
        return pixels_ <= kLargestUhdPicture && !shown_->isInterlaced && (decode & kUhd);
    }

    /// Whether the use case is for frames like the shown one: drawn by shaders or composed by kernels, stereo
    /// or not. Capability classes 41 and 42 have separate use cases for videos from the internet.
    bool IsForFrame(const CapabilityRecord& record) const {
        const uint32_t flags = record.mode.displayFlags;
        const bool separatesInternet = (record.mode.classId == 41 || record.mode.classId == 42) &&
                                       !settings_.IsOn(Setting::ForceInternetVQ);
        uint32_t kind = shown_->usesPcom ? kByKernels : kByShaders;
        if (separatesInternet && shown_->internetVideoMode == static_cast<uint32_t>(OutputKind::Yuv))
            kind = kInternetYuv;
        if (separatesInternet && shown_->internetVideoMode == static_cast<uint32_t>(OutputKind::Rgb))
            kind = kInternetRgb;
        return (flags & kind) && (!shown_->isStereo || (flags & kForStereo));
    }

    /// Whether the use case may run with the present power. `state` is its `powerState`.
    bool IsForPower(uint32_t state) const {
        enum : uint32_t { OnBattery = 0, FullPower = 1, OnlyStabilization = 2 };
        if (state == kCapabilityAny) return true;
        if (situation_.hasFullPower) return state == FullPower;
        switch (situation_.choices.batteryMode) {
            case UserChoices::BatteryMode::StabilizationOnly: return state == OnlyStabilization;
            case UserChoices::BatteryMode::All: return state == FullPower;
            default:
                // On some GPUs, the control panel offers stabilisation although it doesn't run for a video.
                return state == OnBattery || (!shown_ && situation_.hasNewPrograms &&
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
    std::vector<uint32_t> classes_;  ///< the decode classes of the streams, see `ClassesOf`
};

/// Whether the use case stabilises in the wanted mode. That only works for a single stream that shaders draw.
bool StabilizesAsWanted(uint32_t wanted, const CapabilityRecord& record, const DecisionInputs& shown,
                        size_t streams) {
    const uint32_t shake = record.features.cameraShake;
    const Stabilization kind = StabilizationOf(record.mode.classId);
    if (kind == Stabilization::None || shown.usesPcom || streams > 1) return false;
    if (kind == Stabilization::Older && shown.isInterlaced) return false;  // only does progressive streams
    return shake == wanted || (kind == Stabilization::Newer && (shake & ShakeModes::kNewerAsFallback));
}

/// Whether the use case runs the most important of four features that need use cases of their own: the first
/// one of stabilisation, filters of other makers, frame rate conversion and super resolution that is wanted.
bool RunsMostImportant(const FeatureModes& wanted, const CapabilityRecord& record,
                       const DecisionInputs& shown, size_t streams) {
    const FeaturePart& features = record.features;
    const auto modeOf = [&](VqFeature feature) { return wanted.IsSet(feature) ? wanted[feature] : 0; };
    if (const uint32_t shake = modeOf(VqFeature::CameraShake))
        return StabilizesAsWanted(shake, record, shown, streams);
    if (const uint32_t smrhd = modeOf(VqFeature::Smrhd)) return features.smrhd == smrhd;
    if (const uint32_t rate = modeOf(VqFeature::FrameRateConv)) return (features.frameRateConv & rate) != 0;
    // If super resolution is wanted, any use case counts as running it.
    return modeOf(VqFeature::SuperRes) != 0;
}

/// How much a use case runs, to find the one that runs most. Those that stabilise with `ShakeModes::kNewer`
/// are above those with `kNewerAsFallback`, whatever else they run.
struct Rank {
    uint32_t shake = 0;   ///< the mode of stabilisation
    uint64_t weight = 0;  ///< the sum of the other modes

    bool IsAbove(const Rank& other) const {
        if (shake == ShakeModes::kNewer && other.shake == ShakeModes::kNewerAsFallback) return true;
        if (shake == ShakeModes::kNewerAsFallback && other.shake == ShakeModes::kNewer) return false;
        return weight > other.weight;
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
    rank.shake = value(features.cameraShake);
    rank.weight += rank.shake != 0;
    return rank;
}

/// The best of all use cases that are offered: the first one of the highest rank.
struct Best {
    void Offer(const CapabilityRecord& other, const Rank& otherRank) {
        if (record && !otherRank.IsAbove(rank)) return;
        record = &other;
        rank = otherRank;
    }

    const CapabilityRecord* record = nullptr;
    Rank rank;
};

/// Finds the best use case that fits: if possible one that runs the most important wanted feature, or else
/// one that is compatible with the wanted modes. Of several, the one that runs most. Null if none fits.
const CapabilityRecord* FindBest(const std::vector<const CapabilityRecord*>& records, const StreamMatch& fits,
                                 const FeatureModes& wanted, const DecisionInputs& shown, size_t streams) {
    Best important, compatible, other;
    for (const CapabilityRecord* record : records) {
        if (!fits(*record)) continue;
        const Rank rank = RankOf(record->features, shown.isInterlaced);
        if (RunsMostImportant(wanted, *record, shown, streams)) {
            important.Offer(*record, rank);
        } else {
            (IsCompatible(wanted, *record) ? compatible : other).Offer(*record, rank);
        }
    }
    if (important.record) return important.record;
    return compatible.record ? compatible.record : other.record;
}

/// Combines the modes of use cases. Those count that are compatible with the wanted modes or, if there is
/// none, all others. For the control panel (`Paths::All`), all use cases count at once, so that one choice of
/// the user doesn't remove other features from the panel.
class CombinedModes {
public:
    CombinedModes(const FeatureModes& wanted, Paths paths) : wanted_(wanted), paths_(paths) {}

    void Add(const CapabilityRecord& record) {
        const bool isCompatible = IsCompatible(wanted_, record);
        if (isCompatible || paths_ == Paths::All) AddModes(record, modes_);
        if (!isCompatible) AddModes(record, incompatible_);
        isAnyCompatible_ |= isCompatible;
        isEmpty_ = false;
    }

    bool IsEmpty() const { return isEmpty_; }
    bool IsAnyCompatible() const { return isAnyCompatible_; }
    FeatureModes Modes() const {
        if (!isAnyCompatible_) return incompatible_;
        FeatureModes modes = modes_;
        // Use cases for progressive streams don't deinterlace, so the others say which methods there are.
        const bool isProgressive = !(modes[VqFeature::Decode1stStream] & decode_class::kInterlaced);
        if (isProgressive) AddIncompatible(VqFeature::Deinterlace, modes);
        return modes;
    }
    /// Adds the modes that incompatible use cases have of a feature.
    void AddIncompatible(VqFeature feature, FeatureModes& modes) const {
        if (incompatible_.IsSet(feature)) modes.Set(feature, modes[feature] | incompatible_[feature]);
    }

private:
    const FeatureModes& wanted_;
    const Paths paths_;
    FeatureModes modes_;
    FeatureModes incompatible_;  ///< the modes of use cases that aren't compatible with the wanted modes
    bool isAnyCompatible_ = false;
    bool isEmpty_ = true;
};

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
/// `collect` first gets the candidates and, only if none of these fits, the basic use cases. Where both
/// tables have modes of a feature, those of the second one count.
std::optional<FeatureModes> ModeSelector::Collect(const Collector& collect) const {
    std::optional<FeatureModes> all;
    for (const Records& table : tables_) {
        for (const bool wantsCandidates : {true, false}) {
            RecordList records;
            for (const CapabilityRecord& record : table) {
                const bool isBasic = record.mode.usable == 0;
                if (wantsCandidates ? IsCandidate(record) : isBasic) records.push_back(&record);
            }
            FeatureModes modes;
            if (records.empty() || !collect(records, modes)) continue;
            if (!all) all.emplace();
            CopySetModes(modes, *all);
            break;
        }
    }
    const bool hasRecords = std::ranges::any_of(tables_, [](const Records& table) { return !table.empty(); });
    if (!all && hasRecords) TraceFailure(TraceCategory::CapabilityEngine);
    return all;
}

/// Combines the modes of all use cases for these paths. The capability model has them in a single record.
FeatureModes ModeSelector::GetSupportedModes(Paths paths, const FeatureModes& wanted,
                                             const GpuFacts& gpu) const {
    const DisplayLoad load(gpu);
    const auto collect = [&](const RecordList& records, FeatureModes& modes) {
        if (model_) {
            TakeModes(model_->SupportedFeatures(), modes);
            return true;
        }
        CombinedModes combined(wanted, paths);
        for (const CapabilityRecord* record : records) {
            if (!IsForPaths(*record, paths) || record->mode.usable == kLesserCandidate) continue;
            // For other paths, displays only limit what is available.
            if (paths == Paths::Pcom && !load.IsAllowed(*record)) continue;
            combined.Add(*record);
        }
        if (combined.IsEmpty()) return false;
        modes = combined.Modes();
        if (combined.IsAnyCompatible()) {
            // What can be decoded, and by filters of other makers (`Smrhd`), doesn't depend on wanted modes.
            for (const VqFeature feature :
                 {VqFeature::Decode1stStream, VqFeature::Decode2ndStream, VqFeature::Smrhd})
                combined.AddIncompatible(feature, modes);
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
        CombinedModes combined(wanted, paths);
        for (const CapabilityRecord* record : records)
            if (IsForPaths(*record, paths) && match(*record)) combined.Add(*record);
        modes = combined.Modes();
        return !combined.IsEmpty();
    };
    return Collect(collect).value_or(FeatureModes{});
}

/// Chooses a single use case for the shown streams, and returns its modes and clocks.
ModeSelector::Choice ModeSelector::ChooseCurrentModes(const FeatureModes& wanted, const DecisionInputs& shown,
                                                      const Situation& situation) const {
    const StreamMatch match(situation, settings_, &shown);
    const auto streams = situation.streams.Streams();
    Choice choice;
    const auto collect = [&](const RecordList& records, FeatureModes& modes) {
        const CapabilityRecord* const best = FindBest(records, match, wanted, shown, streams.size());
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

FeatureModes ModeSelector::DescribeMode(uint32_t number) const {
    FeatureModes modes;
    for (const Records& table : tables_) {
        const auto record = std::ranges::find_if(
            table, [=](const CapabilityRecord& each) { return each.mode.recordKind == number; });
        if (record == table.end()) continue;
        TakeModes(*record, modes);
        break;
    }
    return modes;
}

/// Collects the modes of stabilisation from all candidates.
FeatureModes ModeSelector::GetSummary() const {
    FeatureModes modes;
    for (const Records& table : tables_) {
        for (const CapabilityRecord& record : table) {
            const uint32_t shake = record.features.cameraShake;
            if (IsCandidate(record) && shake != kCapabilityAny)
                modes.Set(VqFeature::CameraShake, modes[VqFeature::CameraShake] | shake);
        }
    }
    return modes;
}

}  // namespace mmd
