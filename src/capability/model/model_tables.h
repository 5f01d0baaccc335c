#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "mmd/capability_record.h"

namespace mmd {

// The data of the capability model, which calculates what a GPU can do for video. It has use cases, each of
// which stands for certain streams on the screen. A use case has features (such as denoising), a feature has
// values (the modes in which it can run), and a value has passes: the shaders and kernels that it takes.

/// What `ModePart::recordKind` says of a use case: the streams that it is for or, from 100 on, why it was
/// added to the calculated ones. Kernels compose the frames of "composed" streams; shaders draw the others.
struct RecordKind {
    enum Kind : uint32_t {
        Basic = 0,  ///< what every GPU can do
        HdInterlaced = 1,
        Hd,
        SdInterlaced,
        Sd,
        TwoComposedHdInterlaced,
        ComposedHdAndSdInterlaced,
        ComposedHdInterlaced,
        TwoComposedHd,
        ComposedHdAndSd,
        ComposedHd,
        Stereo,
        ComposedSd,
        Uhd,
        ComposedUhd,
        OnBattery = 100,
        StabilizationOnBattery = 101,
        SecondDecode = 102,  ///< two decoded streams that shaders draw
    };

    static constexpr bool IsUhd(uint32_t kind) { return kind == Uhd || kind == ComposedUhd; }
};

/// The values of `ModePart::usable`. The engine prefers candidates.
enum UseCaseRank : uint32_t {
    kBasicUseCase = 0,  ///< only runs if no candidate fits
    kCandidate = 1,
    kLesserCandidate = 2,  ///< adds no supported modes, and isn't enough as the only candidate
};

/// Values of `ModePart::displayFlags`, the frames that a use case is for: those that shaders draw, those that
/// kernels compose, or all, also for stereo displays.
inline constexpr uint32_t kDrawnFrames = 7, kDrawnUhdFrames = 6, kComposedFrames = 8, kAllFrames = 31;

/// An amount of pixels or bytes, some of which depend on the size of the displays.
struct ModelExtent {
    /// How a size is given: as it is, or per pixel of the largest or of all displays.
    enum class Method : int32_t { Pixels = 1, OfLargestDisplay = 3, OfAllDisplays = 4 };

    /// Adds a size. Ignores it if the method is none of these.
    void Add(Method method, double size) {
        if (method == Method::Pixels) fixed += size;
        if (method == Method::OfLargestDisplay) perLargestDisplay += size;
        if (method == Method::OfAllDisplays) perAllDisplays += size;
    }

    double fixed = 0;
    double perLargestDisplay = 0;  ///< for each pixel of the largest display
    double perAllDisplays = 0;     ///< for each pixel of all displays
};

/// A run of a shader or kernel, and what it costs.
struct ModelPass {
    ModelExtent traffic{};  ///< bytes read and written
    bool isKernel = false;
    ModelExtent target{};  ///< pixels that a shader draws
    double groups = 0;     ///< work groups of a kernel
    double groupSize = 0;  ///< work items in a group
    double aluOps = 0;     ///< arithmetic instructions per pixel or work item
    double textureOps = 0;
    double registers = 1;      ///< that each pixel or work item takes
    double aluEfficiency = 1;  ///< the part of the GPU's speed that it reaches
    double memoryEfficiency = 1;
};

/// A mode in which a feature can run, and what it costs.
struct ModelValue {
    uint32_t value = 0;       ///< the mode, as in the features of a `CapabilityRecord`
    uint32_t priority = 1;    ///< 1 is the best mode
    double surfaceBytes = 0;  ///< memory for surfaces
    std::vector<ModelPass> passes{};
};

/// A feature of a use case.
struct ModelFeature {
    uint32_t id = 0;                   ///< from `model_feature_rules.h`
    uint32_t priority = 0;             ///< 1 is the most important
    std::vector<ModelValue> values{};  ///< the best mode first
};

/// A use case: the streams that are shown, and the features that can run for them.
struct ModelUseCase {
    uint32_t type = 0;                     ///< its streams, as in `RecordKind`
    uint32_t fixedRate = 0;                ///< frames per second; 0: the usual rate of the type
    double decodeBytes = 0;                ///< memory for decoding
    std::vector<ModelFeature> features{};  ///< the most important first
};

/// A fixed set of features. Some classes choose among these sets instead of single features.
struct ModelScenario {
    uint32_t code = 0;     ///< from 1 on; higher ones run more features
    FeaturePart wanted{};  ///< the mode of each feature
};

/// The model's data for a capability class, a group of GPUs.
struct ModelTables {
    uint32_t capabilityClass = 0;
    std::vector<CapabilityRecord> ceilings{};  ///< the first one has the modes that the class supports at all
    std::vector<ModelUseCase> useCases{};
    std::vector<ModelScenario> scenarios{};  ///< empty if features are chosen one by one
    bool hasClassRules = false;              ///< `ClassRules` apply; false for data from a file
};

/// Makes the capability model's data for a class from the library's own tables. Empty if they have none.
std::optional<ModelTables> MakeBuiltInModel(uint32_t capabilityClass);

/// Reads the capability model's data for a class from the file "oxqumd6a.xml" in the current folder, for
/// developers. Empty if there is no file, it is damaged, or it doesn't have the class.
std::optional<ModelTables> ReadModelFile(uint32_t capabilityClass);
/// Like `ReadModelFile`, with the contents of the file.
std::optional<ModelTables> ParseModel(std::string_view text, uint32_t capabilityClass);

}  // namespace mmd
