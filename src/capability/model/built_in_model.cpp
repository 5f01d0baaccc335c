#include "capability/model/built_in_model.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <span>

#include "capability/model/model_feature_rules.h"
#include "capability/model/shader_passes.h"

namespace mmd {
namespace {

/// A use case of a capability class: certain streams, for which the model finds the features that can run.
struct UseCaseRow {
    uint32_t type;         ///< its streams, as in `RecordKind`
    uint32_t special = 0;  ///< id of a feature that only runs in use cases of its own; 0: none of these
};
// By capability class, a group of GPUs. Types 1 to 4 are a single stream that shaders draw (HD and SD,
// interlaced and progressive), 5 to 10 and 12 streams that kernels compose, 11 is stereo and 13 UHD. The
// special features are 12, stabilisation, 13, super resolution, and 19, frame rate conversion.
constexpr UseCaseRow kUseCases50[] = {{1},      {1, 12},  {3},     {3, 12}, {10},    {10, 13}, {8},
                                      {8, 13},  {9},      {9, 13}, {7},     {7, 13}, {5},      {5, 13},
                                      {6},      {6, 13},  {2},     {2, 12}, {4},     {4, 12},  {11},
                                      {12, 19}, {10, 19}, {4, 19}, {2, 19}};
constexpr UseCaseRow kUseCases53[] = {
    {1},     {1, 12}, {1, 13}, {3}, {3, 12}, {3, 13}, {10},    {10, 13}, {8}, {8, 13}, {9},     {9, 13}, {7},
    {7, 13}, {5},     {5, 13}, {6}, {6, 13}, {2},     {2, 12}, {2, 13},  {4}, {4, 12}, {4, 13}, {11}};
constexpr UseCaseRow kUseCases54[] = {{1}, {3}, {7}, {5},  {6},      {1, 12},  {3, 12}, {10},   {8},
                                      {9}, {2}, {4}, {11}, {12, 19}, {10, 19}, {2, 12}, {4, 12}};
constexpr UseCaseRow kUseCases56[] = {
    {1},     {1, 12}, {1, 13}, {3},  {3, 12},  {3, 13},  {10},     {10, 13}, {8},     {8, 13}, {9},
    {9, 13}, {7},     {7, 13}, {5},  {5, 13},  {6},      {6, 13},  {2},      {2, 12}, {2, 13}, {4},
    {4, 12}, {4, 13}, {11},    {13}, {13, 12}, {13, 13}, {12, 19}, {10, 19}, {4, 19}, {2, 19}};
constexpr UseCaseRow kUseCases57[] = {{1}, {3}, {7}, {5}, {6}, {2}, {4}, {10}, {8}, {9}, {11}};
constexpr UseCaseRow kUseCases58[] = {{1},     {3},     {7},      {5},      {6},      {1, 12}, {3, 12},
                                      {10},    {8},     {9},      {2},      {4},      {11},    {13},
                                      {2, 12}, {4, 12}, {13, 12}, {12, 19}, {10, 19}, {4, 19}, {2, 19}};

struct BuiltInClass {
    uint32_t capabilityClass;
    std::span<const UseCaseRow> useCases;
    uint32_t deinterlace, denoise, detailEnhance, fleshtoneEnhance, blueStretch, mosquitoNR, cameraShake,
        scaling, trueWhite, smrhd, superRes, holisticAdapt, colorStretch, comprArtifRemov, falseContour,
        frameRateConv;
};
constexpr BuiltInClass kBuiltInClasses[] = {
    // columns in the order of the members
    {50, kUseCases50, 79, 3, 7, 1, 1, 1, 3, 33, 1, 0, 7, 1, 1, 1, 3, 2},
    {51, kUseCases50, 79, 2, 5, 1, 1, 1, 3, 1, 1, 0, 7, 1, 1, 1, 1, 2},
    {53, kUseCases53, 15, 1, 1, 1, 1, 1, 3, 1, 1, 0, 0, 0, 1, 1, 1, 0},
    {54, kUseCases54, 15, 1, 3, 1, 1, 2, 6, 1, 1, 0, 0, 0, 1, 0, 2, 1},
    {56, kUseCases56, 79, 2, 7, 1, 1, 1, 3, 33, 1, 0, 7, 1, 1, 1, 1, 2},
    {57, kUseCases57, 15, 1, 1, 1, 1, 1, 3, 1, 1, 8, 0, 0, 1, 1, 1, 1},
    {58, kUseCases58, 15, 1, 7, 0, 0, 0, 6, 1, 0, 0, 0, 0, 0, 0, 0, 2},
    {59, kUseCases56, 79, 2, 7, 1, 1, 1, 3, 33, 1, 0, 7, 1, 1, 1, 1, 2},
};

/// All modes that a class supports.
CapabilityRecord CeilingOf(const BuiltInClass& row) {
    return {.mode = {},
            .features = {.decode = 0x0FFFFFFF,  // all codecs but VP9 and AV1
                         .decodeSecond = 0x0FFFFFFF,
                         .deinterlace = row.deinterlace,
                         .denoise = row.denoise,
                         .pulldown = 1,
                         .scaling = row.scaling,
                         .detailEnhance = row.detailEnhance,
                         .dynamicContrast = 1,
                         .fleshtoneEnhance = row.fleshtoneEnhance,
                         .trueWhite = row.trueWhite,
                         .comprArtifRemov = row.comprArtifRemov,
                         .frameRateConv = row.frameRateConv,
                         .mcom = 1,
                         .maxResWidth = 8192,
                         .maxResHeight = 8192,
                         .maxResBpp = 32,
                         .maxFps = 60,
                         .interGfx = 1,
                         .subTitle = 1,
                         .blueStretch = row.blueStretch,
                         .staticGamma = 1,
                         .smrhd = row.smrhd,
                         .dynamicRange = 1,
                         .decodeType = 3,  // with decoded streams and without
                         .demoMode = 3,    // of half the picture and of the whole
                         .mosquitoNR = row.mosquitoNR,
                         .deblock = 1,
                         .cameraShake = row.cameraShake,
                         .yuy2ToNV12 = 1,
                         .holisticAdapt = row.holisticAdapt,
                         .colorStretch = row.colorStretch,
                         .superRes = row.superRes,
                         .falseContour = row.falseContour}};
}

/// The columns of class 58's scenarios. Each is a fixed set of modes, and the first has the fewest features.
struct ScenarioRow {
    uint32_t dynamicRange, scaling, cameraShake, detailEnhance, demoMode, denoise, pulldown, frameRateConv,
        staticGamma, deinterlace, dynamicContrast;
};
constexpr ScenarioRow kScenarios[] = {
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0}, {0, 1, 0, 0, 0, 0, 1, 0, 0, 4, 0}, {0, 1, 6, 0, 3, 0, 1, 0, 0, 4, 0},
    {1, 1, 0, 1, 3, 1, 1, 0, 1, 4, 1}, {1, 1, 6, 1, 3, 1, 1, 0, 1, 4, 1}, {1, 1, 0, 2, 3, 1, 1, 0, 1, 8, 1},
    {1, 1, 6, 2, 3, 1, 1, 0, 1, 8, 1}, {1, 1, 0, 2, 3, 1, 1, 2, 1, 8, 1},
};

std::vector<ModelScenario> MakeScenarios() {
    std::vector<ModelScenario> scenarios;
    for (const ScenarioRow& row : kScenarios) {
        scenarios.push_back({.code = static_cast<uint32_t>(scenarios.size() + 1),
                             .wanted = {.deinterlace = row.deinterlace,
                                        .denoise = row.denoise,
                                        .pulldown = row.pulldown,
                                        .scaling = row.scaling,
                                        .detailEnhance = row.detailEnhance,
                                        .dynamicContrast = row.dynamicContrast,
                                        .frameRateConv = row.frameRateConv,
                                        .staticGamma = row.staticGamma,
                                        .dynamicRange = row.dynamicRange,
                                        .demoMode = row.demoMode,
                                        .cameraShake = row.cameraShake,
                                        .yuy2ToNV12 = 1}});
    }
    return scenarios;
}

/// What the streams of a type of use case need.
struct TypeRow {
    double pixels;        ///< of the main stream
    double pictureBytes;  ///< memory for one of its pictures
    double decodeBytes;   ///< memory for decoding all streams
    bool isInterlaced = false;
};
constexpr TypeRow kSd{kSdPixels, 737280, 23695000}, kHd{kHdPixels, 3342300, 140750000},
    kUhd{kUhdPixels, 14156000, 800099968};
/// Adds a second stream that is decoded besides.
constexpr TypeRow Beside(const TypeRow& first, const TypeRow& second) {
    return {first.pixels, first.pictureBytes, first.decodeBytes + second.decodeBytes};
}
constexpr TypeRow Interlaced(TypeRow row) {
    row.isInterlaced = true;
    return row;
}
/// The types from 1 on, in the order of `RecordKind`.
constexpr std::array<TypeRow, 13> kTypes{Interlaced(kHd),               // HdInterlaced
                                         kHd,                           // Hd
// A picture takes about as much as an NV12 surface of 1024x480, 2048x1088 or 4096x2304 pixels. It isn't known
// which buffers of the decoder count.
                                         Interlaced(kSd),               // SdInterlaced
                                         kSd,                           // Sd
                                         Interlaced(Beside(kHd, kHd)),  // TwoComposedHdInterlaced
                                         Interlaced(Beside(kHd, kSd)),  // ComposedHdAndSdInterlaced
                                         Interlaced(kHd),               // ComposedHdInterlaced
                                         Beside(kHd, kHd),              // TwoComposedHd
                                         Beside(kHd, kSd),              // ComposedHdAndSd
                                         kHd,                           // ComposedHd
                                         Beside(kHd, kHd),              // Stereo: a view for each eye
                                         kSd,                           // ComposedSd
                                         kUhd};                         // Uhd

/// A mode in which a feature can run.
struct ValueRow {
    uint32_t value;
    uint32_t passes;           ///< the number of shaders and kernels
    uint32_t surfaces;         ///< the number of its surfaces
    uint32_t firstShader = 0;  ///< `ShaderKind::kind` of the first pass; 0: see `MakePasses`
};
/// A feature in the use cases of some capability classes.
struct FeatureRow {
    uint32_t id;
    uint32_t priority;  ///< 1 is the most important
    uint64_t classes;
    std::array<ValueRow, 5> values;  ///< the best one first
    uint32_t valueCount;
};
// "Joint" classes remove mosquito noise and blocking as one feature, and banding as another. On "split" ones,
// mosquito noise and banding belong together.
constexpr uint64_t kSmallClass = NumberSet({57}), kSplitClasses = NumberSet({54, 58}),
                   kJointClasses = NumberSet({50, 51, 53, 56, 59}),
                   kLargeClasses = kJointClasses | kSplitClasses, kAllClasses = kLargeClasses | kSmallClass;
// For each feature: priority, classes, its modes and their number. A mode has its number (as in
// `vq_feature.h`), passes, surfaces, and sometimes the first shader.
constexpr FeatureRow kFeatures[] = {
    {kCmDeinterlace, 1, kAllClasses, {{{64, 5, 7}, {8, 2, 6, 22}, {4, 2, 6}, {2, 2, 2}, {1, 2, 2}}}, 5},
    {kCmPulldown, 2, kAllClasses, {{{1, 10, 8}, {0, 0, 0}}}, 2},
    {kCmDenoise, 3, kAllClasses, {{{2, 15, 18}, {1, 2, 3}, {0, 0, 0}}}, 3},
    {kCmDetail, 4, kAllClasses, {{{4, 3, 4}, {2, 2, 3}, {1, 1, 2}, {0, 0, 0}}}, 4},
    {kCmContrast, 4, kLargeClasses, {{{1, 5, 6}, {0, 0, 0}}}, 2},
    {kCmContrast, 4, kSmallClass, {{{1, 4, 0}, {0, 0, 0}}}, 2},
    {kCmColors, 5, kLargeClasses, {{{1, 6, 14}, {0, 0, 0}}}, 2},
    {kCmNoiseAndBlocks, 7, kJointClasses | kSmallClass, {{{1, 10, 16}, {0, 0, 0}}}, 2},
    {kCmNoiseAndContour, 7, kSplitClasses, {{{2, 4, 6}, {1, 4, 6}, {0, 0, 0}}}, 3},
    {kCmDeblock, 7, kSplitClasses, {{{1, 10, 16}, {0, 0, 0}}}, 2},
    {kCmHolistic, 7, kJointClasses, {{{1, 7, 8}, {0, 0, 0}}}, 2},
    {kCmFalseContour, 8, kJointClasses, {{{2, 7, 11}, {1, 7, 11}, {0, 0, 0}}}, 3},
    {kCmScaling, 9, kAllClasses, {{{32, 1, 4, 272}, {1, 1, 2, 40}, {0, 1, 1, 39}}}, 3},
    {kCmCompression, 9, kJointClasses, {{{1, 3, 5}, {0, 0, 0}}}, 2},
    {kCmOutput, 11, kAllClasses, {{{1, 1, 0}}}, 1},
    {kCmStereo, 1, kAllClasses, {{{1, 2, 2}}}, 1},
    {kCmCameraShake, 1, kAllClasses, {{{2, 8, 8}, {4, 8, 8}}}, 2},
    {kCmSuperRes, 1, kAllClasses, {{{4, 5, 6}, {2, 5, 6}, {1, 4, 6}}}, 3},
    {kCmFrameRate, 1, kAllClasses, {{{2, 8, 10}, {1, 8, 10}}}, 2},
};

/// The memory for surfaces, in bytes, on classes that have it for each use case instead of each feature. It
/// isn't known how the values were found, and why some are so small.
struct SurfaceRow {
    uint32_t type;  ///< of use cases
    uint64_t classes;
    double plain;      ///< without a special feature
    double special;    ///< with stabilisation or super resolution
    double frameRate;  ///< with frame rate conversion
};
constexpr double kNone = 0;
constexpr SurfaceRow kSurfaces[] = {
    {1, NumberSet({50}), 8355800, 8355800, kNone},
    {1, NumberSet({51}), 17039000, 17039000, kNone},
    {2, NumberSet({50}), 8355800, 8355800, 3244000},
    {2, NumberSet({51}), 17039000, 17039000, 3244000},
    {3, NumberSet({50}), 8355800, 8355800, kNone},
    {3, NumberSet({51}), 17039000, 17039000, kNone},
    {4, NumberSet({50}), 8355800, 8355800, 737280},
    {4, NumberSet({51}), 17039000, 17039000, 737280},
    {5, NumberSet({50}), 14365000, 14365000, kNone},
    {5, NumberSet({51, 54}), 4096, 4096, kNone},
    {6, NumberSet({50}), 14365000, 14365000, kNone},
    {6, NumberSet({51, 54}), 6144, 6144, kNone},
    {7, NumberSet({50, 51, 54}), 14365000, 14365000, kNone},
    {8, NumberSet({50, 51, 54}), 4096, 4096, kNone},
    {9, NumberSet({50, 51, 54}), 4096, 4096, kNone},
    {10, NumberSet({50}), 13730000, 13730000, 3244000},
    {10, NumberSet({51}), 3244000, 13730000, 3244000},
    {10, NumberSet({54}), 3244000, 3244000, 3244000},
    {11, NumberSet({50, 51, 54, 58}), 28465000, kNone, kNone},
    {12, NumberSet({50, 51, 54}), kNone, kNone, 737280},
    {12, NumberSet({58}), kNone, kNone, 2852900},
    {5, NumberSet({58}), 3342300, kNone, kNone},
    {6, NumberSet({58}), 3342300, kNone, kNone},
    {7, NumberSet({58}), 3342300, kNone, kNone},
    {8, NumberSet({58}), 3317800, kNone, kNone},
    {9, NumberSet({58}), 3317800, kNone, kNone},
    {10, NumberSet({58}), 3317800, kNone, 3317800},
    {1, NumberSet({54, 58}), 16384000, 16384000, kNone},
    {2, NumberSet({54, 58}), 16384000, 16384000, 16384000},
    {3, NumberSet({54, 58}), 16384000, 16384000, kNone},
    {4, NumberSet({54, 58}), 16384000, 16384000, 16384000},
    {13, NumberSet({58}), 16384000, 16384000, kNone},
};

/// Makes a use case of a class from the tables above. `ceiling` has all modes that the class supports.
class UseCaseMaker {
public:
    UseCaseMaker(uint32_t capabilityClass, const UseCaseRow& row, const FeaturePart& ceiling)
        : class_(capabilityClass), row_(row), type_(kTypes[row.type - 1]), ceiling_(ceiling) {}

    /// `fixedRate`: the frame rate; 0 for the usual one. How much memory class 57 needs isn't known.
    ModelUseCase Make(uint32_t fixedRate) const {
        ModelUseCase useCase{
            .type = row_.type, .fixedRate = fixedRate, .decodeBytes = class_ == 57 ? 0 : type_.decodeBytes};
        for (const FeatureRow& feature : kFeatures) {
            if (!HasFeature(feature) || !IsFeatureEnabled(feature.id, ceiling_)) continue;
            // The special feature is the most important.
            const uint32_t priority = feature.id == row_.special ? 0 : feature.priority;
            useCase.features.push_back(
                {.id = feature.id, .priority = priority, .values = MakeValues(feature)});
        }
        SortByPriority(useCase);
        return useCase;
    }

private:
    /// Whether the feature makes sense for the use case's streams and class.
    bool HasFeature(const FeatureRow& feature) const {
        if (!Has(feature.classes, class_)) return false;
        switch (feature.id) {
            case kCmCameraShake:
            case kCmSuperRes:
            case kCmFrameRate:
                return feature.id == row_.special;
            case kCmDeinterlace:
            case kCmPulldown:
                return type_.isInterlaced;
            case kCmStereo:
                return row_.type == RecordKind::Stereo;
            case kCmScaling:
                return row_.type != RecordKind::Stereo;
            case kCmNoiseAndBlocks:
                return !Has(kSmallClass, class_) || type_.pixels == kSdPixels;  // small GPUs: only SD
            default:
                return true;
        }
    }

    /// Makes the modes of a feature that the class supports.
    std::vector<ModelValue> MakeValues(const FeatureRow& feature) const {
        std::vector<ModelValue> values;
        for (const ValueRow& row : std::span(feature.values).first(feature.valueCount)) {
            if (!IsValueAllowed(feature.id, row.value, ceiling_)) continue;
            const bool isBest = &row == feature.values.data();
            values.push_back({.value = row.value,
                              .priority = static_cast<uint32_t>(values.size() + 1),
                              .surfaceBytes = SurfaceBytes(feature.id, row),
                              .passes = MakePasses(feature.id, row, isBest)});
        }
        return values;
    }

    /// The memory for a mode's surfaces. Classes with one value per use case have it at the output.
    double SurfaceBytes(uint32_t feature, const ValueRow& row) const {
        constexpr double kPicturesAmongSurfaces = 0.25;  // a surface's average size, in pictures
        if (class_ == 57) return 0;
        if (class_ == 53 || class_ == 56 || class_ == 59)
            return row.surfaces * kPicturesAmongSurfaces * type_.pictureBytes;
        if (feature != kCmOutput) return 0;
        const auto surface = std::ranges::find_if(kSurfaces, [this](const SurfaceRow& each) {
            return each.type == row_.type && Has(each.classes, class_);
        });
        if (surface == std::end(kSurfaces)) return 0;
        if (row_.special == kCmFrameRate) return surface->frameRate;
        return row_.special != 0 ? surface->special : surface->plain;
    }

    /// Chooses the shaders for a mode. If they aren't known, the best mode takes the last ones of the
    /// feature, which are the most expensive, and the other modes take the first ones.
    std::vector<ModelPass> MakePasses(uint32_t feature, const ValueRow& row, bool isBest) const {
        if (feature == kCmOutput) return {MakeOutputPass()};
        const std::vector<const ShaderKind*> kinds = ShadersOf(feature, class_);
        std::vector<ModelPass> passes;
        if (kinds.empty()) return passes;
        size_t first = isBest && kinds.size() > row.passes ? kinds.size() - row.passes : 0;
        const auto known = std::ranges::find(kinds, row.firstShader, &ShaderKind::kind);
        if (known != kinds.end()) first = static_cast<size_t>(known - kinds.begin());
        for (size_t i = 0; i < row.passes; ++i)
            passes.push_back(MakePass(*kinds[(first + i) % kinds.size()], class_, type_.pixels, isBest));
        return passes;
    }

    uint32_t class_;
    const UseCaseRow& row_;
    const TypeRow& type_;
    const FeaturePart& ceiling_;
};

}  // namespace

/// Makes the model's data for a class. Class 58 has further use cases for HD and UHD with 60 pictures/s.
std::optional<ModelTables> MakeBuiltInModel(uint32_t capabilityClass) {
    const auto row = std::ranges::find(kBuiltInClasses, capabilityClass, &BuiltInClass::capabilityClass);
    if (row == std::end(kBuiltInClasses)) return {};
    ModelTables data{
        .capabilityClass = capabilityClass, .ceilings = {CeilingOf(*row)}, .hasClassRules = true};
    const FeaturePart& ceiling = data.ceilings.front().features;
    const bool hasRates = capabilityClass == 58;
    if (hasRates) data.scenarios = MakeScenarios();
    for (const UseCaseRow& useCase : row->useCases) {
        if (NeedsMissingFeature(useCase.special, ceiling)) continue;
        const UseCaseMaker maker(capabilityClass, useCase, ceiling);
        const bool isUhd = useCase.type == RecordKind::Uhd;
        if (hasRates && (isUhd || useCase.type == RecordKind::Hd))
            data.useCases.push_back(maker.Make(/*fixedRate=*/60));
        data.useCases.push_back(maker.Make(/*fixedRate=*/hasRates && isUhd ? 30 : 0));
    }
    return data;
}

}  // namespace mmd
