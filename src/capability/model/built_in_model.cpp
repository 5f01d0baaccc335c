#include <algorithm>
#include <array>
#include <initializer_list>
#include <iterator>
#include <span>

#include "capability/model/model_feature_rules.h"
#include "capability/model/model_tables.h"
#include "capability/model/shader_passes.h"

namespace mmd {
namespace {

using enum RecordKind::Kind;
using Part = FeaturePart;

/// Use cases of a capability class, a group of GPUs: for each of `types`, one with each of `specials`. The
/// order matters, because the engine chooses the last one of several that are equally good.
struct UseCaseGroup {
    std::initializer_list<uint32_t> types;     ///< the streams, as in `RecordKind`
    std::initializer_list<uint32_t> specials;  ///< features that only run in use cases of their own
};
constexpr uint32_t kNoSpecial = 0;  // runs no such feature
constexpr std::initializer_list<uint32_t> kInterlacedTypes = {
    HdInterlaced, SdInterlaced, ComposedHdInterlaced, TwoComposedHdInterlaced, ComposedHdAndSdInterlaced};
constexpr std::initializer_list<uint32_t> kComposedTypes = {
    ComposedHd,           TwoComposedHd,           ComposedHdAndSd,
    ComposedHdInterlaced, TwoComposedHdInterlaced, ComposedHdAndSdInterlaced};

constexpr UseCaseGroup kUseCases50[] = {{{HdInterlaced, SdInterlaced}, {kNoSpecial, kCmCameraShake}},
                                        {kComposedTypes, {kNoSpecial, kCmSuperRes}},
                                        {{Hd, Sd}, {kNoSpecial, kCmCameraShake}},
                                        {{Stereo}, {kNoSpecial}},
                                        {{ComposedSd, ComposedHd, Sd, Hd}, {kCmFrameRate}}};
constexpr UseCaseGroup kUseCases54[] = {
    {kInterlacedTypes, {kNoSpecial}},
    {{HdInterlaced, SdInterlaced}, {kCmCameraShake}},
    {{ComposedHd, TwoComposedHd, ComposedHdAndSd, Hd, Sd, Stereo}, {kNoSpecial}},
    {{ComposedSd, ComposedHd}, {kCmFrameRate}},
    {{Hd, Sd}, {kCmCameraShake}}};
constexpr UseCaseGroup kUseCases56[] = {
    {{HdInterlaced, SdInterlaced}, {kNoSpecial, kCmCameraShake, kCmSuperRes}},
    {kComposedTypes, {kNoSpecial, kCmSuperRes}},
    {{Hd, Sd}, {kNoSpecial, kCmCameraShake, kCmSuperRes}},
    {{Stereo}, {kNoSpecial}},
    {{Uhd}, {kNoSpecial, kCmCameraShake, kCmSuperRes}},
    {{ComposedSd, ComposedHd, Sd, Hd}, {kCmFrameRate}}};
constexpr auto kUseCases53 = std::span(kUseCases56).first<4>();  // without UHD and frame rate conversion
constexpr UseCaseGroup kUseCases57[] = {
    {kInterlacedTypes, {kNoSpecial}},
    {{Hd, Sd, ComposedHd, TwoComposedHd, ComposedHdAndSd, Stereo}, {kNoSpecial}}};
constexpr UseCaseGroup kUseCases58[] = {
    {kInterlacedTypes, {kNoSpecial}},
    {{HdInterlaced, SdInterlaced}, {kCmCameraShake}},
    {{ComposedHd, TwoComposedHd, ComposedHdAndSd, Hd, Sd, Stereo, Uhd}, {kNoSpecial}},
    {{Hd, Sd, Uhd}, {kCmCameraShake}},
    {{ComposedSd, ComposedHd, Sd, Hd}, {kCmFrameRate}}};

struct BuiltInClass {
    uint32_t capabilityClass;
    std::span<const UseCaseGroup> useCases;
};
constexpr BuiltInClass kBuiltInClasses[] = {{50, kUseCases50}, {51, kUseCases50}, {53, kUseCases53},
                                            {54, kUseCases54}, {56, kUseCases56}, {57, kUseCases57},
                                            {58, kUseCases58}, {59, kUseCases56}};

/// The modes of a feature, as bit masks that `vq_feature.h` explains, in eight classes or scenarios.
struct ModesRow {
    uint32_t Part::*feature;
    std::array<uint32_t, 8> modes;
};
/// The modes that each class supports, for the features in which classes differ.
constexpr ModesRow kClassModes[] = {
    // for the classes 50, 51, 53, 54, 56, 57, 58 and 59
    {&Part::deinterlace, {79, 79, 15, 15, 79, 15, 15, 79}},  // 15: all methods up to `EdgeAdaptive`; 79: all
    {&Part::denoise, {3, 2, 1, 1, 2, 1, 1, 2}},
    {&Part::detailEnhance, {7, 5, 1, 3, 7, 1, 7, 7}},
    {&Part::fleshtoneEnhance, {1, 1, 1, 1, 1, 1, 0, 1}},
    {&Part::blueStretch, {1, 1, 1, 1, 1, 1, 0, 1}},
    {&Part::mosquitoNR, {1, 1, 1, 2, 1, 1, 0, 1}},
    {&Part::cameraShake, {3, 3, 3, 6, 3, 3, 6, 3}},
    {&Part::scaling, {33, 1, 1, 1, 33, 1, 1, 33}},
    {&Part::trueWhite, {1, 1, 1, 1, 1, 1, 0, 1}},
    {&Part::smrhd, {0, 0, 0, 0, 0, 8, 0, 0}},  // filters of other makers
    {&Part::superRes, {7, 7, 0, 0, 7, 0, 0, 7}},
    {&Part::holisticAdapt, {1, 1, 0, 0, 1, 0, 0, 1}},
    {&Part::colorStretch, {1, 1, 1, 1, 1, 1, 0, 1}},
    {&Part::comprArtifRemov, {1, 1, 1, 0, 1, 1, 0, 1}},
    {&Part::falseContour, {3, 1, 1, 2, 1, 1, 0, 1}},
    {&Part::frameRateConv, {2, 2, 0, 1, 2, 1, 2, 2}},
};

/// All modes that a class supports. `index`: its row in `kBuiltInClasses`.
CapabilityRecord CeilingOf(size_t index) {
    constexpr uint32_t kAllButVp9AndAv1 = 0x0FFFFFFF;  // bits as in `decode_classes.h`
    CapabilityRecord ceiling{.mode = {},
                             .features = {.decode = kAllButVp9AndAv1,
                                          .decodeSecond = kAllButVp9AndAv1,
                                          .pulldown = 1,
                                          .dynamicContrast = 1,
                                          .mcom = 1,  // kernels compose frames of several layers
                                          .maxResWidth = 8192,
                                          .maxResHeight = 8192,
                                          .maxResBpp = 32,
                                          .maxFps = 60,
                                          .interGfx = 1,  // menus over the video
                                          .subTitle = 1,
                                          .staticGamma = 1,
                                          .dynamicRange = 1,
                                          .decodeType = 3,  // with decoded streams and without
                                          .demoMode = 3,    // of half the picture and of the whole
                                          .deblock = 1,
                                          .yuy2ToNV12 = 1}};
    for (const auto& [feature, modes] : kClassModes) ceiling.features.*feature = modes[index];
    return ceiling;
}

/// The scenarios of class 58: fixed sets of modes, of which `UseCasePlanner` chooses the last one that is
/// allowed and for which the GPU is fast enough.
constexpr ModesRow kScenarioModes[] = {
    // for the scenarios 1 to 8
    {&Part::dynamicRange, {0, 0, 0, 1, 1, 1, 1, 1}},    {&Part::scaling, {0, 1, 1, 1, 1, 1, 1, 1}},
    {&Part::cameraShake, {0, 0, 6, 0, 6, 0, 6, 0}},     {&Part::detailEnhance, {0, 0, 0, 1, 1, 2, 2, 2}},
    {&Part::demoMode, {0, 0, 3, 3, 3, 3, 3, 3}},        {&Part::denoise, {0, 0, 0, 1, 1, 1, 1, 1}},
    {&Part::pulldown, {0, 1, 1, 1, 1, 1, 1, 1}},        {&Part::frameRateConv, {0, 0, 0, 0, 0, 0, 0, 2}},
    {&Part::staticGamma, {0, 0, 0, 1, 1, 1, 1, 1}},     {&Part::deinterlace, {1, 4, 4, 4, 4, 8, 8, 8}},
    {&Part::dynamicContrast, {0, 0, 0, 1, 1, 1, 1, 1}},
};

std::vector<ModelScenario> MakeScenarios() {
    std::vector<ModelScenario> scenarios;
    for (uint32_t i = 0; i < 8; ++i) {
        ModelScenario& scenario =
            scenarios.emplace_back(ModelScenario{.code = i + 1, .wanted = {.yuy2ToNV12 = 1}});
        for (const auto& [feature, modes] : kScenarioModes) scenario.wanted.*feature = modes[i];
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
// A picture takes about as much as an NV12 surface of 1024x480, 2048x1088 or 4096x2304 pixels.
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

/// The memory for surfaces, in bytes, on classes that have it for each use case instead of each feature.
struct SurfaceRow {
    uint64_t types;  ///< a set of `RecordKind`
    uint64_t classes;
    double plain;      ///< without a special feature
    double special;    ///< with stabilisation or super resolution
    double frameRate;  ///< with frame rate conversion
};
constexpr double kNone = 0;
constexpr SurfaceRow kSurfaces[] = {
    {NumberSet({HdInterlaced, SdInterlaced}), NumberSet({50}), 8355800, 8355800, kNone},
    {NumberSet({HdInterlaced, SdInterlaced}), NumberSet({51}), 17039000, 17039000, kNone},
    {NumberSet({Hd}), NumberSet({50}), 8355800, 8355800, 3244000},
    {NumberSet({Hd}), NumberSet({51}), 17039000, 17039000, 3244000},
    {NumberSet({Sd}), NumberSet({50}), 8355800, 8355800, 737280},
    {NumberSet({Sd}), NumberSet({51}), 17039000, 17039000, 737280},
    {NumberSet({TwoComposedHdInterlaced, ComposedHdAndSdInterlaced}), NumberSet({50}), 14365000, 14365000,
     kNone},
    {NumberSet({TwoComposedHdInterlaced}), NumberSet({51, 54}), 4096, 4096, kNone},
    {NumberSet({ComposedHdAndSdInterlaced}), NumberSet({51, 54}), 6144, 6144, kNone},
    {NumberSet({ComposedHdInterlaced}), NumberSet({50, 51, 54}), 14365000, 14365000, kNone},
    {NumberSet({TwoComposedHd, ComposedHdAndSd}), NumberSet({50, 51, 54}), 4096, 4096, kNone},
    {NumberSet({ComposedHd}), NumberSet({50}), 13730000, 13730000, 3244000},
    {NumberSet({ComposedHd}), NumberSet({51}), 3244000, 13730000, 3244000},
    {NumberSet({ComposedHd}), NumberSet({54}), 3244000, 3244000, 3244000},
    {NumberSet({Stereo}), NumberSet({50, 51, 54, 58}), 28465000, kNone, kNone},
    {NumberSet({ComposedSd}), NumberSet({50, 51, 54}), kNone, kNone, 737280},
    {NumberSet({ComposedSd}), NumberSet({58}), kNone, kNone, 2852900},
    {NumberSet({TwoComposedHdInterlaced, ComposedHdAndSdInterlaced, ComposedHdInterlaced}), NumberSet({58}),
     3342300, kNone, kNone},
    {NumberSet({TwoComposedHd, ComposedHdAndSd}), NumberSet({58}), 3317800, kNone, kNone},
    {NumberSet({ComposedHd}), NumberSet({58}), 3317800, kNone, 3317800},
    {NumberSet({HdInterlaced, SdInterlaced}), NumberSet({54, 58}), 16384000, 16384000, kNone},
    {NumberSet({Hd, Sd}), NumberSet({54, 58}), 16384000, 16384000, 16384000},
    {NumberSet({Uhd}), NumberSet({58}), 16384000, 16384000, kNone},
};

/// Makes a use case of a class from the tables above. `ceiling` has all modes that the class supports.
class UseCaseMaker {
public:
    /// `special`: the feature that only runs in use cases of its own, or `kNoSpecial`.
    UseCaseMaker(uint32_t capabilityClass, uint32_t type, uint32_t special, const FeaturePart& ceiling)
        : class_(capabilityClass),
          type_(type),
          special_(special),
          needs_(kTypes[type - 1]),
          ceiling_(ceiling) {}

    /// `fixedRate`: the frame rate; 0 for the usual one. For class 57, decoding counts as taking no memory.
    ModelUseCase Make(uint32_t fixedRate) const {
        ModelUseCase useCase{
            .type = type_, .fixedRate = fixedRate, .decodeBytes = class_ == 57 ? 0 : needs_.decodeBytes};
        for (const FeatureRow& feature : kFeatures) {
            if (!HasFeature(feature) || !IsFeatureEnabled(feature.id, ceiling_)) continue;
            // The special feature is the most important.
            const uint32_t priority = feature.id == special_ ? 0 : feature.priority;
            useCase.features.push_back(
                {.id = feature.id, .priority = priority, .values = MakeValues(feature)});
        }
        SortByPriority(useCase);
        return useCase;
    }

private:
    /// Whether the use case has the feature, by its streams, class and special feature.
    bool HasFeature(const FeatureRow& feature) const {
        if (!Has(feature.classes, class_)) return false;
        switch (feature.id) {
            case kCmCameraShake:
            case kCmSuperRes:
            case kCmFrameRate: return feature.id == special_;
            case kCmDeinterlace:
            case kCmPulldown: return needs_.isInterlaced;
            case kCmStereo: return type_ == RecordKind::Stereo;
            case kCmScaling: return type_ != RecordKind::Stereo;
            case kCmNoiseAndBlocks:
                return !Has(kSmallClass, class_) || needs_.pixels == kSdPixels;  // small GPUs: only SD
            default: return true;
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
        constexpr double kPicturesPerSurface = 0.25;  // on average
        if (class_ == 57) return 0;
        if (class_ == 53 || class_ == 56 || class_ == 59)
            return row.surfaces * kPicturesPerSurface * needs_.pictureBytes;
        if (feature != kCmOutput) return 0;
        const auto surface = std::ranges::find_if(kSurfaces, [this](const SurfaceRow& each) {
            return Has(each.types, type_) && Has(each.classes, class_);
        });
        if (surface == std::end(kSurfaces)) return 0;
        if (special_ == kCmFrameRate) return surface->frameRate;
        return special_ != 0 ? surface->special : surface->plain;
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
            passes.push_back(MakePass(*kinds[(first + i) % kinds.size()], class_, needs_.pixels, isBest));
        return passes;
    }

    uint32_t class_;
    uint32_t type_;
    uint32_t special_;
    const TypeRow& needs_;
    const FeaturePart& ceiling_;
};

}  // namespace

/// Makes the model's data for a class. Class 58 has further use cases for HD and UHD with 60 pictures/s.
std::optional<ModelTables> MakeBuiltInModel(uint32_t capabilityClass) {
    const auto row = std::ranges::find(kBuiltInClasses, capabilityClass, &BuiltInClass::capabilityClass);
    if (row == std::end(kBuiltInClasses)) return {};
    ModelTables data{.capabilityClass = capabilityClass,
                     .ceilings = {CeilingOf(static_cast<size_t>(row - kBuiltInClasses))},
                     .hasClassRules = true};
    const FeaturePart& ceiling = data.ceilings.front().features;
    const bool hasRates = capabilityClass == 58;
    if (hasRates) data.scenarios = MakeScenarios();
    const auto addUseCases = [&](uint32_t type, uint32_t special) {
        if (NeedsMissingFeature(special, ceiling)) return;
        const UseCaseMaker maker(capabilityClass, type, special, ceiling);
        if (hasRates && (type == Uhd || type == Hd)) data.useCases.push_back(maker.Make(/*fixedRate=*/60));
        data.useCases.push_back(maker.Make(/*fixedRate=*/hasRates && type == Uhd ? 30 : 0));
    };
    for (const auto& [types, specials] : row->useCases) {
        for (const uint32_t type : types) {
            for (const uint32_t special : specials) addUseCases(type, special);
        }
    }
    return data;
}

}  // namespace mmd
