#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "videoproc/features/enhance/contrast/equalisation.h"

namespace mmd {

/// The luma of a picture, as ten-bit values.
struct LumaStatistics {
    uint32_t black = 0;  ///< the darkest pixel
    uint32_t white = 0;  ///< the brightest pixel
    uint32_t mean = 0;
    uint32_t spread = 0;  ///< the standard deviation
    uint32_t pixels = 0;  ///< that were measured
    /// How many pixels are darkest, dark, bright and brightest; added up from counts of each block.
    std::array<float, 4> blockSums{};
};

/// Slopes of curves, and the factors for chroma that follow them, are stored times this.
inline constexpr uint32_t kUnitSlope = 2048;

/// How `ContrastCurve` makes tone curves. Luma has ten bits unless a comment says otherwise.
struct ContrastTuning {
    explicit constexpr ContrastTuning(uint32_t bins) : equalisation(bins) {}

    uint32_t smoothingFrames = 128;  ///< pictures of a scene over which the curve is averaged
    bool smoothsNodes = true;        ///< also smooths the points of curves from a histogram
    CurveRange output{};
    uint32_t fixedChromaGain = 0;  ///< times `kUnitSlope`; 0: chroma follows the curve

    EqualisationTuning equalisation;  ///< for curves from a histogram
    bool makesPlainCurve = false;     ///< also makes `PlainCurve`, for developers

    // For curves from statistics.

    bool makesCurve = true;     ///< else the curve stays as it is
    bool followsWhite = true;   ///< takes white from the picture, else 940
    bool followsBlack = true;   ///< takes black from the picture, else 64
    uint32_t blackLimit = 96;   ///< the highest luma that becomes black
    uint32_t whiteLimit = 812;  ///< the lowest luma that becomes white
    // Where the curve bends. Without `adaptsToBlocks`, its black and white are those of the whole picture.
    uint32_t lowerPercent = 55;  ///< 0: at black, 100: at the black of `adaptsToBlocks`
    uint32_t upperPercent = 75;  ///< 0: at white, 100: 64 below the white of `adaptsToBlocks`
    /// What black becomes: `liftLevels` for pictures with these means, and values between them for others.
    std::array<int32_t, 4> liftMeans{0, 250, 550, 780};
    std::array<int32_t, 4> liftLevels{64, 44, 14, 6};
    /// Also moves black and white by how much of the picture is dark and bright.
    bool adaptsToBlocks = false;
    // The others are for `adaptsToBlocks`.
    bool bendsEnds = false;       ///< softens the curve near black and white
    uint32_t whiteFloor = 720;    ///< how far white may move down
    uint32_t blackCeiling = 400;  ///< how far black may move up
    float darkPercent = 0;        ///< how much of a picture is usually dark; 0 if that doesn't matter
    float brightPercent = 0;      ///< how much of a picture is usually bright; 0 if that doesn't matter
    std::array<float, 4> blockLevels{16, 32, 220, 235};  ///< 8-bit luma of the pixels in `blockSums`

    bool operator==(const ContrastTuning&) const = default;
};

/// Makes the tone curve that adjusts the contrast of a video: the new luma for each luma. Its owner measures
/// each picture, and calls one of the two `Compute...` with the result. Curves from statistics stretch the
/// range between black and white; those from a histogram are equalised, so that frequent lumas get more of
/// the range. Curves change slowly within a scene, and at once when a new one begins.
class ContrastCurve {
public:
    explicit ContrastCurve(uint32_t bins) : tuning(bins) {}

    /// Makes the curve for the next picture from its statistics.
    void ComputeStatisticsCurve(const LumaStatistics& luma);
    /// Makes the curve for the next picture from its histogram, which has `tuning.equalisation.bins` bins.
    void ComputeHistogramCurve(std::span<const float> histogram, uint32_t pixels);

    const ToneCurve& Curve() const { return curve_; }
    /// The curve without smoothing and limits, to compare with.
    const ToneCurve& PlainCurve() const { return plainCurve_; }
    /// The histogram that the curve was made from.
    std::span<const float> ClippedHistogram() const {
        return std::span(clipped_).first(tuning.equalisation.bins);
    }
    /// The factor for chroma that suits the curve, times `kUnitSlope`.
    uint32_t ChromaGain() const { return tuning.fixedChromaGain != 0 ? tuning.fixedChromaGain : slope_; }
    /// Makes the next picture begin a new scene.
    void Restart() { scenes_ = {}; }

    ContrastTuning tuning;

private:
    /// Lumas that are smoothed over the pictures of a scene: of whole pictures, from `FollowBlocks`, and the
    /// points of curves from a histogram.
    struct SceneState {
        SmoothedLuma black, white, mean, blockBlack, blockWhite;
        std::array<SmoothedLuma, kMostBins> nodes{};
    };

    /// `Back`: the last picture was a flash, and the scene before it continues.
    enum class Scene : uint8_t { Same, New, Back };
    /// Finds scene changes by the mean and the standard deviation of luma.
    class SceneDetector {
    public:
        Scene ClassifyScene(uint32_t mean, uint32_t spread);

    private:
        struct Picture {
            uint32_t mean = 0, spread = 0;  ///< of luma; the spread is the standard deviation
        };
        Picture last_, before_;  ///< the last picture, and the one before it
        bool hasPictures_ = false;
        bool wasNew_ = false;  ///< the last picture began a scene
    };

    /// The lumas that count as a picture's black and white.
    struct Ends {
        uint32_t black = 0, white = 0;
    };

    uint32_t FollowScene(uint32_t mean, uint32_t spread, uint32_t slowly);
    Ends FollowBlocks(const LumaStatistics& luma, uint32_t weight);
    std::array<uint32_t, 2> LiftBlack() const;
    std::array<int32_t, 2> FindShoulders(int32_t dark, int32_t bright, int32_t white) const;
    uint32_t DrawStatisticsCurve(const Ends& reference);
    static uint32_t SlopeBetween(const ToneCurve& curve, uint32_t from, uint32_t to);

    ToneCurve curve_ = MakeStraight(), plainCurve_ = MakeStraight();
    std::array<float, kMostBins> clipped_{};
    SceneState smooth_, beforeScene_;  ///< of this scene, and as they were when it began
    SceneDetector scenes_;
    uint32_t slope_ = kUnitSlope;  ///< of the curve's middle

    static constexpr ToneCurve MakeStraight() {
        ToneCurve curve{};
        for (uint32_t i = 0; i < curve.size(); ++i) curve[i] = i;
        return curve;
    }
};

}  // namespace mmd
