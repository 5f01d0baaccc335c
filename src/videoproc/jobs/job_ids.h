#pragma once

#include <cstdint>

#include "programs/shaders/names.h"

namespace mmd {

using programs::Shader;

/// Jobs, steps that tools run by number, of kernels, several shaders or the CPU. Other numbers are shaders.
/// `Older` and `Newer` are the two frame rate converters.
enum class KernelJob : uint16_t {
    HalveVideo = 152,  ///< up to 157: motion search
    SearchVideo = 153,
    SearchVideoWithHistory = 154,
    FilterField = 155,
    RefineField = 156,
    RefineSingleLayer = 157,
    BlurByOlder = 160,
    ShiftOlderVectors = 161,
    FindStillPartsByOlder = 162,
    MergeMasks = 164,
    InterpolateByOlder = 166,
    CorrectOlderVectors = 167,
    FindDetails = 178,  ///< up to 181: detail enhancement
    FindFartherDetails = 179,
    AddDetails = 180,
    FindFartherDetailsSmall = 181,
    ChangeGamma = 182,
    FindRinging = 183,  ///< up to 186: removal of ringing
    BlurMaps = 184,
    SmoothSmall = 185,
    TakeRingingAway = 186,
    CompareFields = 187,
    DoubleLines = 196,  ///< and 197: `DirectionalScaler`
    DoubleColumns = 197,
    MapTones = 201,
    ReportPrograms = 202,
    Compose = 204,
    SearchVideoWithModel = 329,  ///< up to 334: motion search that knows how most blocks move
    FilterFieldWithModel = 330,
    RefineFieldWithModel = 331,
    FindMotion = 332,
    StartMotion = 333,
    CountMotion = 334,
    BlurByNewer = 335,
    FindStillPartsByNewer = 336,
    ShiftNewerVectors = 337,
    CorrectNewerVectors = 338,
    InterpolateByNewer = 339,
    CompareVideoZones = 340,  ///< and 341: changes of scene
    CountVideoZones = 341,
    Bob = 343,  ///< up to 346: deinterlacing
    DeintMotionChroma = 344,
    UpdateMotionMap = 345,
    DeintEdges = 346,
    ToLight = 348,  ///< to linear light, in half floats; up to 354: HDR conversion
    FilterVideoToRgb = 351,
    FilterVideoToYuv = 352,
    FilterFloatsToYuv = 353,
    FilterTenBitsToYuv = 354,
    ScaleLuma = 355,  ///< and 356: `PolyphaseScaler`
    ScaleChroma = 356,
};

/// The number of a job. Jobs that run a single shader have that shader's number.
class JobId {
public:
    constexpr JobId(uint32_t number = 0) : number_(number) {}
    constexpr JobId(Shader shader) : number_(NumberOf(shader)) {}
    constexpr JobId(KernelJob job) : number_(static_cast<uint32_t>(job)) {}

    constexpr bool operator==(const JobId&) const = default;
    constexpr uint32_t Number() const { return number_; }
    /// Only for jobs that run a single shader.
    constexpr Shader AsShader() const { return Shader{static_cast<uint16_t>(number_)}; }

private:
    uint32_t number_;
};

}  // namespace mmd
