#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "videoproc/features/enhance/contrast/equalisation.h"

namespace mmd {

/// What a picture's luma is like. All codes have ten bits.
struct LumaStatistics {
    uint32_t black = 0;
    uint32_t white = 0;
    uint32_t mean = 0;
    uint32_t spread = 0;
    uint32_t pixels = 0;
    /// How much of the picture is darkest, dark, bright and brightest: for `ContrastTuning::adaptsToBlocks`.
    std::array<float, 4> blockSums{};
};

struct ContrastTuning {
    explicit constexpr ContrastTuning(uint32_t bins) : equalisation(bins) {}

    uint32_t smoothingFrames = 128;
    bool smoothsNodes = true;  ///< the points of curves from a histogram, too
    CurveRange output{};
    uint32_t fixedChromaGain = 0;  ///< 2048 is 1; 0: chroma follows the slope of the curve

    EqualisationTuning equalisation;  ///< for curves from a histogram
    bool makesPlainCurve = false;

    // For curves from statistics.

    bool makesCurve = true;
    bool followsWhite = true;
    bool followsBlack = true;
    uint32_t blackLimit = 96;  ///< the blackest that counts as black
    uint32_t whiteLimit = 812;
    uint32_t lowerPercent = 55;  ///< where the curve bends
    uint32_t upperPercent = 75;
    std::array<int32_t, 4> liftMeans{0, 250, 550, 780};  ///< dark pictures get brighter blacks
    std::array<int32_t, 4> liftLevels{64, 44, 14, 6};
    bool adaptsToBlocks = false;
    bool bendsEnds = false;
    uint32_t whiteFloor = 720;
    uint32_t blackCeiling = 400;
    float darkPercent = 0;  ///< how much of a picture is usually dark, and bright
    float brightPercent = 0;
    std::array<float, 4> blockLevels{16, 32, 220, 235};  ///< eight bits, as `blockSums`

    bool operator==(const ContrastTuning&) const = default;
};

/// Makes tone curves out of measurements. They change slowly, but for a new scene at once.
class ContrastCurve {
public:
    explicit ContrastCurve(uint32_t bins) : tuning(bins) {}

    /// Stretches what lies between black and white.
    void ComputeStatisticsCurve(const LumaStatistics& luma);
    /// Gives frequent tones more room.
    void ComputeHistogramCurve(std::span<const float> histogram, uint32_t pixels);

    const ToneCurve& Curve() const { return curve_; }
    const ToneCurve& PlainCurve() const { return plainCurve_; }
    std::span<const float> ClippedHistogram() const {
        return std::span(clipped_).first(tuning.equalisation.bins);
    }
    /// What chroma is to be multiplied by, times 2048.
    uint32_t ChromaGain() const { return tuning.fixedChromaGain != 0 ? tuning.fixedChromaGain : slope_; }
    /// The next picture is a new scene.
    void Restart() { scenes_ = {}; }

    ContrastTuning tuning;

private:
    /// What changes slowly as long as a scene lasts.
    struct SceneState {
        SmoothedCode black, white, mean, blockBlack, blockWhite;
        std::array<SmoothedCode, kMostBins> nodes{};
    };

    /// `Back`: a single picture was different, like a flash, and the scene before it goes on.
    enum class Scene : uint8_t { Same, New, Back };
    class SceneDetector {
    public:
        Scene Judge(uint32_t mean, uint32_t spread);

    private:
        struct Picture {
            uint32_t mean = 0;
            uint32_t spread = 0;
        };
        Picture last_, before_;
        bool hasPictures_ = false;
        bool wasNew_ = false;  ///< the last one began a scene
    };

    struct Ends {
        uint32_t black = 0;
        uint32_t white = 0;
    };

    /// Gives the weight of the picture, which is `slowly` within a scene.
    uint32_t FollowScene(uint32_t mean, uint32_t spread, uint32_t slowly);
    Ends FollowBlocks(const LumaStatistics& luma, uint32_t weight);
    /// The output of black, and where the curve's lower half bends, for the mean of the scene.
    std::array<uint32_t, 2> LiftBlack() const;
    uint32_t BuildAnchorCurve(const Ends& reference);
    static uint32_t SlopeBetween(const ToneCurve& curve, uint32_t from, uint32_t to);

    ToneCurve curve_ = MakeStraight(), plainCurve_ = MakeStraight();
    std::array<float, kMostBins> clipped_{};
    SceneState smooth_, beforeScene_;
    SceneDetector scenes_;
    uint32_t slope_ = 2048;

    static constexpr ToneCurve MakeStraight() {
        ToneCurve curve{};
        for (uint32_t i = 0; i < curve.size(); ++i) curve[i] = i;
        return curve;
    }
};

}  // namespace mmd
