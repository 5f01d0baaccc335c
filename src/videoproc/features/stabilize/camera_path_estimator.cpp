#include "videoproc/features/stabilize/camera_path_estimator.h"

#include <algorithm>
#include <cmath>

// Each frame's blocks become one or more models of motion, whose sums over time are the camera's path. A
// polynomial through the path's last frames is the smooth path, and frames are moved by the difference.

namespace mmd {
namespace {

constexpr size_t kScale = 0, kAngle = 1, kAcross = 2, kDown = 3, kChannels = 4;  // of `CameraMotion`

/// Fits a polynomial of degree 0 to 2 to weighted samples, by least squares.
class PathFit {
public:
    struct Sample {
        double time;
        double value;
        double weight;
    };
    using Factors = std::array<double, 3>;  ///< constant, linear and quadratic

    /// Adds a sample; with a `sign` of -1, removes it.
    void Add(const Sample& sample, double sign = 1) {
        const auto& [t, value, weight] = sample;
        if (weight == 0) return;
        const double w = sign * weight;
        count_ += sign > 0 ? 1 : -1;
        squares_ += w * value * value;
        double power = w;
        for (size_t i = 0; i < times_.size(); ++i, power *= t) {
            times_[i] += power;
            if (i < values_.size()) values_[i] += power * value;
        }
    }
    double Weight() const { return times_[0]; }

    Factors Solve(uint32_t degree) const;

private:
    static Factors Mix(const Factors& simple, const Factors& finer, double share) {
        Factors mixed;
        for (size_t i = 0; i < mixed.size(); ++i) mixed[i] = std::lerp(simple[i], finer[i], share);
        return mixed;
    }
    /// The share of the finer fit: 1 if it leaves no error, 0 if it is no better than the simple one. The
    /// power makes it small unless nearly all of the error vanishes.
    double TrustOf(const Factors& simple, const Factors& finer) const {
        constexpr double kTrustPower = 8;
        const double all = ErrorOf(simple), rest = std::max(ErrorOf(finer), 0.0);
        return all > rest ? std::pow(1 - rest / all, kTrustPower) : 0;
    }
    /// The squared error of a best fit.
    double ErrorOf(const Factors& fit) const {
        return squares_ - fit[0] * values_[0] - fit[1] * values_[1] - fit[2] * values_[2];
    }

    std::array<double, 5> times_{};   // weighted sums of the powers of time, from 0 to 4
    std::array<double, 3> values_{};  // the same up to the square, each multiplied by the sample's value
    double squares_ = 0;              // weighted sum of the squared values
    int32_t count_ = 0;
};

/// Returns a mix of the mean, a line for cameras that pan, and a parabola for those that change speed.
/// Fitted to a swaying hand, line and parabola would swing farther than it, so they only count if they fit.
PathFit::Factors PathFit::Solve(uint32_t degree) const {
    const auto& [s0, s1, s2, s3, s4] = times_;
    const auto& [v0, v1, v2] = values_;
    const Factors mean{s0 == 0 ? 0 : v0 / s0, 0, 0};
    const double flat = s0 * s2 - s1 * s1;  // determinant of the equations, as is `all`
    if (degree < 1 || flat == 0 || count_ <= 1) return mean;
    const Factors line{(v0 * s2 - v1 * s1) / flat, (s0 * v1 - s1 * v0) / flat, 0};
    const double all = s0 * (s2 * s4 - s3 * s3) - s1 * (s1 * s4 - s2 * s3) + s2 * (s1 * s3 - s2 * s2);
    if (degree < 2 || all == 0 || count_ <= 2) return Mix(mean, line, TrustOf(mean, line));
    const Factors curve{
        (v0 * (s2 * s4 - s3 * s3) - s1 * (v1 * s4 - s3 * v2) + s2 * (v1 * s3 - s2 * v2)) / all,
        (s0 * (v1 * s4 - v2 * s3) - v0 * (s1 * s4 - s2 * s3) + s2 * (s1 * v2 - s2 * v1)) / all,
        (s0 * (s2 * v2 - s3 * v1) - s1 * (s1 * v2 - s2 * v1) + v0 * (s1 * s3 - s2 * s2)) / all};
    return Mix(mean, Mix(line, curve, TrustOf(line, curve)), TrustOf(mean, curve));
}

/// Returns the sample that the curve misses by most, if that is by more than `limit`; else null.
PathFit::Sample* FindOutlier(std::span<PathFit::Sample> samples, const PathFit::Factors& curve,
                             double limit) {
    PathFit::Sample* worst = nullptr;
    double largest = std::max(limit, 0.0);
    for (PathFit::Sample& sample : samples) {
        const double t = sample.time;
        const double error = std::fabs(curve[0] + t * (curve[1] + t * curve[2]) - sample.value);
        if (sample.weight == 0 || error <= largest) continue;
        largest = error;
        worst = &sample;
    }
    return worst;
}

/// Sums up the squared differences of a series to its moving average, for `DetectShake`.
float Surprise(std::span<const float> series, float speed) {
    float expected = series[0], sum = 0;
    for (const float value : series.subspan(1)) {
        sum += (value - expected) * (value - expected);
        expected += speed * (value - expected);
    }
    return sum;
}
/// Sums up the squares of a decaying sum of the series' changes, of which `leak` is left after each step.
float FastChanges(std::span<const float> series, float leak) {
    float decaying = 0, sum = 0;
    for (size_t i = 1; i < series.size(); ++i) {
        decaying = leak * (decaying + series[i] - series[i - 1]);
        sum += decaying * decaying;
    }
    return sum;
}

/// Converts a share from 0 to 1 to a whole number up to `most`, to pack it for `DrawPathMeter`.
uint32_t PackShare(float share, uint32_t most) {
    return static_cast<uint32_t>(std::clamp(share, 0.0f, 1.0f) * static_cast<float>(most));
}

}  // namespace

/// Forgets all but the newest frame, which begins new paths.
void CameraPathEstimator::Restart() {
    for (Path& path : paths_) path.resize(std::min<size_t>(path.size(), 1));
    frames_.resize(std::min<size_t>(frames_.size(), 1));
    for (Path& path : paths_)
        for (PathFrame& frame : path) frame.isPresent = false;
}

/// Adds an empty newest frame to the first `paths` paths. Others aren't followed any more.
void CameraPathEstimator::Advance(size_t paths) {
    const auto addNewest = [](auto& frames) {
        frames.reserve(kMostFrames + 1);
        frames.emplace(frames.begin());
    };
    for (size_t i = 0; i < paths; ++i) {
        addNewest(paths_[i]);
        // Paths that weren't followed until now begin with empty frames. `frames_` still lacks the newest.
        paths_[i].resize(std::min(frames_.size() + 1, kMostFrames));
    }
    for (size_t i = paths; i < paths_.size(); ++i) paths_[i].clear();
    addNewest(frames_);
    if (frames_.size() > kMostFrames) frames_.pop_back();
}

/// Turns the block vectors into models of motion, and the models into corrections.
void CameraPathEstimator::Estimate(const SearchedFrame& frame, const PathSettings& settings,
                                   StabilizationFrameRecord& record) {
    settings_ = settings;
    const bool isShared = settings_.kind == PathSettings::Kind::SharedMotion;
    MatchOptions options = settings_.matches;
    options.flattensCosts = !isShared;
    options.capsDoubtful = options.hasMargins = isShared;
    const auto width = static_cast<float>(frame.level.width);
    const float scale = width / std::max(frame.width, 1.0f);
    // Half a block more than the bars, as blocks that touch a bar or the picture's edge don't count.
    options.margins = {record.leftBorder * scale + static_cast<float>(frame.level.step[0]) / 2,
                       record.topBorder * scale + static_cast<float>(frame.level.step[1]) / 2};
    PooledVector<BlockMatch> blocks = MatchBlocks(frame.vectors, frame.level, options);
    constexpr uint32_t kMostBlockRounds = 62500;  // blocks times rounds, to limit the time
    if (settings_.models.outlierRounds == 0)
        settings_.models.outlierRounds =
            std::max(kMostBlockRounds / std::max(static_cast<uint32_t>(blocks.size()), 1u), 1u);
    MotionModels models = isShared
                              ? FindModelsByVectors(blocks, settings_.models, frame.width)
                              : FindModelsByNeighbours(blocks, lastBlocks_, settings_.models, frame.width);
    lastBlocks_ = std::move(blocks);
    totalWeight_ = 0;
    for (const MotionModel& model : models) totalWeight_ += model.allWeight;
    isShared ? SmoothShared(frame, models, record) : SmoothParts(frame, models, record);
    record.zoom = settings_.zoom;
    record.delay = settings_.delay;
}

/// Whether the frame shows the same scene as the one before: its brightness has hardly changed, and at least
/// one in 20 blocks moves with the others. In dark noise hardly any does, and the path would be random.
bool CameraPathEstimator::ContinuesScene(const SearchedFrame& frame) const {
    constexpr size_t kMostPerAgreeing = 20;
    const auto agreeing = std::ranges::count(frame.vectors, 0, &programs::BlockVector::isDoubtful);
    return !frame.restarts && frame.change < settings_.changeLimit &&
           kMostPerAgreeing * static_cast<size_t>(agreeing) >= frame.vectors.size();
}

/// Merges models with nearly the same motion: the later one gets their mean, the other one a weight of 0.
void CameraPathEstimator::Merge(MotionModels& models) const {
    if (settings_.mergeDistance <= 0) return;
    for (size_t i = 0; i < settings_.models.count; ++i)
        for (size_t j = i + 1; j < settings_.models.count; ++j) {
            MotionModel &first = models[i], &second = models[j];
            const float weight = first.weight + second.weight;
            if (first.isUnreliable || second.isUnreliable || weight <= 0) continue;
            const auto isNear = [&](float a, float b) { return std::fabs(a - b) <= settings_.mergeDistance; };
            if (!std::ranges::equal(first.motion, second.motion, isNear)) continue;
            for (size_t c = 0; c < kChannels; ++c)
                second.motion[c] =
                    (first.motion[c] * first.weight + second.motion[c] * second.weight) / weight;
            second.weight = weight;
            first.weight = 0;
        }
}

/// Adds the models' mean motion to the only path, and counts the parts of the picture that move differently.
void CameraPathEstimator::AddSinglePath(const MotionModels& models,
                                        const std::array<bool, kMostModels>& isValid) {
    PathFrame& newest = paths_[0].front();
    uint32_t parts = 0;  // only if there is exactly one, the strength of stabilisation rises
    newest.isPresent = true;
    for (size_t i = 0; i < settings_.models.count; ++i) {
        newest.weight += models[i].weight;
        newest.isPresent = newest.isPresent && isValid[i];
        parts += isValid[i] && models[i].weight > totalWeight_ * settings_.strongShare / 100 ? 1 : 0;
        for (size_t c = 0; c < kChannels; ++c) newest.motion[c] += models[i].weight * models[i].motion[c];
    }
    for (float& part : newest.motion) part = newest.weight > 0 ? part / newest.weight : 0;
    if (!newest.isPresent) parts = 0;
    // Many blocks that no model suits count as a further part of the picture.
    if (parts > 0 && newest.weight < settings_.coveredShare / 100 * totalWeight_) ++parts;
    // If the whole picture hardly moves, there is nothing to stabilise.
    if (settings_.testsLoneModel && parts == 1 && settings_.models.count >= 2 &&
        std::ranges::all_of(newest.motion,
                            [&](float part) { return std::fabs(part) < settings_.loneStillLimit; }))
        parts = 0;
    frames_.front().strongModels = parts;
}

/// Adds each model's motion to a path of its own, as a gap if it isn't valid, and counts strong models.
void CameraPathEstimator::AddPaths(const MotionModels& models, const std::array<bool, kMostModels>& isValid) {
    for (size_t i = 0; i < settings_.models.count; ++i) {
        paths_[i].front() = {isValid[i] ? models[i].motion : CameraMotion{}, models[i].weight, isValid[i]};
        if (isValid[i] && models[i].weight > totalWeight_ * settings_.strongShare / 100)
            ++frames_.front().strongModels;
    }
}

/// Marks the newest frame as still, without motion, if nothing moves farther than `stillLimit`.
void CameraPathEstimator::MarkStillFrame(size_t paths) {
    if (settings_.stillLimit <= 0) return;
    for (size_t i = 0; i < paths; ++i) {
        const PathFrame& newest = paths_[i].front();
        if (newest.weight > 0 && newest.isPresent && std::ranges::any_of(newest.motion, [&](float part) {
                return std::fabs(part) > settings_.stillLimit;
            }))
            return;
    }
    frames_.front().isStill = true;
    for (size_t i = 0; i < paths; ++i) paths_[i].front().motion = {};
}

/// Returns the frames around `frame` between which the path has no gap.
CameraPathEstimator::Window CameraPathEstimator::FindWindow(const Path& path, size_t frame) const {
    if (path.size() <= frame) return {path.size() - 1, path.size()};  // at first, the oldest one is shown
    Window window{frame, frame + 1};
    while (window.start > 0 && path[window.start].isPresent && path[window.start - 1].isPresent)
        --window.start;
    while (window.end < path.size() && path[window.end].isPresent) ++window.end;
    return window;
}

/// The motion of a channel from frame `older` to frame `newer`, which has the lower index.
float CameraPathEstimator::Sum(const Path& path, size_t channel, size_t newer, size_t older) const {
    float sum = 0;
    for (size_t i = newer; i < older; ++i) sum += path[i].motion[channel];
    return sum;
}

/// Computes the smooth position of frame `output` for one channel, against the newest frame of the window.
/// Positions are weighted by how near in time they are to the frame with the index `delay`, which is `output`
/// unless the path is still too short. If `keptShare` is below 1, those that the fit misses by most are
/// removed, and the others fitted again.
CameraPathEstimator::Smoothed CameraPathEstimator::Smooth(const Path& path, size_t channel,
                                                          const Window& window, size_t output) const {
    PooledVector<PathFit::Sample> samples;
    PathFit fit;
    double position = 0, least = 0, most = 0;
    Smoothed result;
    for (size_t i = window.start; i < window.end; ++i) {
        const double time = static_cast<double>(i) - static_cast<double>(output);
        const double distance =
            (static_cast<double>(i) - settings_.delay) / static_cast<double>(settings_.windows[channel]);
        double weight = frames_[i].isStill ? 0 : std::exp(-distance * distance);
        if (settings_.usesWeights) weight *= path[i].weight;
        if (i == output) result.raw = static_cast<float>(position);
        samples.push_back({time, position, weight});
        fit.Add(samples.back());
        least = std::min(least, position);
        most = std::max(most, position);
        position += path[i].motion[channel];
    }
    if (output >= window.end) result.raw = static_cast<float>(position);
    const double all = fit.Weight();
    for (uint32_t round = 0; round < std::max(settings_.mostRemoved, 1u); ++round) {
        const std::array curve = fit.Solve(settings_.degree);
        // No farther than the camera itself has been, or the smooth path would overshoot at the end of a pan.
        result.smooth = static_cast<float>(std::clamp(curve[0], least, most));
        PathFit::Sample* const outlier = FindOutlier(samples, curve, settings_.fitErrorLimit);
        if (!outlier) break;
        const double before = fit.Weight();
        fit.Add(*outlier, -1);
        outlier->weight = 0;
        if (before <= settings_.keptShare * all) break;
    }
    return result;
}

/// Limits how far a frame moves from its real position, `raw`: to where the camera was in the frames around
/// it, which can fill the gap at the edge, plus a margin and what the zoom hides.
float CameraPathEstimator::Limit(float wanted, float raw, const Path& path, size_t channel,
                                 const Window& window, size_t output) const {
    if (!settings_.limitsCorrection) return wanted;
    const float limit = settings_.limits[channel];
    if (channel < kAcross) return std::clamp(wanted, raw - limit, raw + limit);
    float least = 0, most = 0, sum = 0;
    const auto extend = [&] {
        least = std::min(least, sum);
        most = std::max(most, sum);
    };
    for (size_t i = std::min(output, window.end); i-- > window.start;) {
        sum -= path[i].motion[channel];
        extend();
    }
    sum = 0;
    // Of older frames, `StabilizationOverlay` only has the last `kFrames` to fill gaps.
    for (size_t i = output; i < std::min<size_t>(window.end, StabilizationFrameRecord::kFrames - 1); ++i) {
        sum += path[i].motion[channel];
        extend();
    }
    const float high = std::min(most + settings_.limitMargin, limit);
    const float low = std::max(least - settings_.limitMargin, -limit);
    const float hiddenEdge = (1 - std::min(settings_.zoom, 1.0f)) / 2;
    return std::clamp(wanted, raw + low - hiddenEdge, raw + high + hiddenEdge);
}

/// Lets `strength` rise or fall by a step: how closely frames follow the smooth path, from 0 (not at all)
/// to 1. It may leave this range, which delays its next change.
void CameraPathEstimator::AdaptStrength(float& strength, bool isPresent, bool rises) const {
    if (!settings_.adaptsStrength)
        strength = 1;
    else if (!isPresent)
        strength = 0;
    else if (rises)
        strength = std::min(strength + settings_.strengthUp, 1 + settings_.overshoot);
    else
        strength = std::max(strength - settings_.strengthDown, -settings_.overshoot);
}

/// Returns how far stabilisation has faded out, 0 to 1: step by step while there are black bars, then back.
float CameraPathEstimator::Fade(bool hasBorders) {
    const uint32_t most = std::max(settings_.fadeFrames, 1u);
    uint32_t& fade = frames_[0].fade;
    if (frames_.size() == 1 || most == 1)
        fade = hasBorders ? most : 0;
    else
        fade = hasBorders ? std::min(frames_[1].fade + 1, most) : frames_[1].fade - (frames_[1].fade > 0);
    return static_cast<float>(fade) / static_cast<float>(most);
}

/// Returns the index of the path that most blocks of frame `output` follow, by their weight.
size_t CameraPathEstimator::FindHeaviestPath(size_t paths, size_t output) const {
    size_t found = 0;
    float heaviest = 0;
    for (size_t i = 0; i < paths; ++i) {
        const PathFrame& frame = paths_[i][output];
        if (!frame.isPresent || frame.weight <= heaviest) continue;
        heaviest = frame.weight;
        found = i;
    }
    return found;
}

/// Smooths the path with the index `main`. With several paths, frames are moved by the least that any path
/// with enough blocks needs, and not at all if some need the opposite direction.
CameraPathEstimator::Smoothed CameraPathEstimator::SmoothTogether(size_t paths, size_t main, size_t channel,
                                                                  size_t output) {
    float least = INFINITY, greatest = -INFINITY;
    Smoothed found{};
    for (size_t i = 0; i < paths; ++i) {
        Smoothed one = Smooth(paths_[i], channel, FindWindow(paths_[i], settings_.delay), output);
        float& lastSmooth = lastSmooth_[i][channel];
        if (frames_[output].isStill)
            one.smooth = lastSmooth;
        else
            lastSmooth = one.smooth;
        if (i == main) found = one;
        if (!paths_[i][output].isPresent || paths_[i][output].weight <= settings_.leastPathWeight) continue;
        least = std::min(least, one.raw - one.smooth);
        greatest = std::max(greatest, one.raw - one.smooth);
    }
    if (paths > 1 && least <= greatest) found.smooth = found.raw - std::clamp(0.0f, least, greatest);
    return found;
}

/// Writes the corrections that move frames to the `wanted` position. `details` has their other members.
void CameraPathEstimator::Correct(StabilizationFrameRecord& record, const Path& path, const Window& window,
                                  const std::array<float, 4>& wanted, const FrameCorrection& details) const {
    for (size_t k = 0; k < record.corrections.size(); ++k) {
        const auto away = [&](size_t c) { return Sum(path, c, window.start, k) - wanted[c]; };
        FrameCorrection& correction = record.corrections[k];
        correction = window.Has(k) ? MakeCorrection((away(kScale) + 1) * settings_.zoom, away(kAngle),
                                                    away(kAcross), away(kDown))
                                   : MakeCorrection(settings_.zoom, 0, 0, 0);
        correction.isUsable = details.isUsable;
        if (!settings_.writesCodes) continue;
        correction.code = details.code;
        correction.flags = details.flags;
    }
}

/// Packs the numbers that `DrawPathMeter` shows for separate parts. From the lowest bit: strength and fading
/// (4 bits each); for the first and the second model its share of the blocks (3) and whether that is large
/// (1); the share of all other blocks (3), and whether the path covers too few (1).
uint32_t CameraPathEstimator::PackParts(const MotionModels& models, float strength, float fade,
                                        float pathWeight) const {
    const float all = std::max(totalWeight_, 1e-6f), one = models[0].weight, two = models[1].weight;
    const float limit = totalWeight_ * settings_.strongShare / 100;
    const bool coversLittle =
        settings_.hasSinglePath && pathWeight < settings_.coveredShare / 100 * totalWeight_;
    return PackShare(strength, 15) | PackShare(fade, 15) << 4 | PackShare(one / all, 7) << 8 |
           uint32_t{one > limit} << 11 | PackShare(two / all, 7) << 12 | uint32_t{two > limit} << 15 |
           PackShare((all - one - two) / all, 7) << 16 | uint32_t{coversLittle} << 19;
}

void CameraPathEstimator::SmoothParts(const SearchedFrame& frame, MotionModels& models,
                                      StabilizationFrameRecord& record) {
    const size_t paths = settings_.hasSinglePath ? 1 : settings_.models.count;
    Advance(paths);
    Merge(models);
    const bool continues = ContinuesScene(frame);
    std::array<bool, kMostModels> isValid;
    for (size_t i = 0; i < kMostModels; ++i)
        isValid[i] = continues && !(settings_.ignoresUnreliable && models[i].isUnreliable);
    if (settings_.hasSinglePath)
        AddSinglePath(models, isValid);
    else
        AddPaths(models, isValid);
    if (frame.restarts) Restart();
    MarkStillFrame(paths);
    const float fade = Fade(frame.hasBorder);
    const size_t output = std::min<size_t>(settings_.delay, frames_.size() - 1);
    const bool isStill = frames_[output].isStill;
    const size_t main = FindHeaviestPath(paths, output);
    const Path& path = paths_[main];
    const Window window = FindWindow(path, settings_.delay);
    // All channels share one strength. It rises while the picture moves as a whole, and stays without motion.
    if (!settings_.adaptsStrength || !isStill || !path[output].isPresent)
        AdaptStrength(strengths_[0], path[output].isPresent, frames_[output].strongModels == 1);
    const float strength = std::clamp(strengths_[0], 0.0f, 1.0f);
    std::array<float, kChannels> wanted;
    for (size_t c = 0; c < kChannels; ++c) {
        const auto [smooth, raw] = SmoothTogether(paths, main, c, output);
        const float stabilized = (1 - strength) * raw + strength * smooth;
        wanted[c] = Limit(stabilized * (1 - fade) + raw * fade, raw, path, c, window, output);
    }
    Correct(record, path, window, wanted,
            {.isUsable = !frame.restarts,
             .code = PackParts(models, strength, fade, path[0].weight),
             .flags = uint32_t{!path[output].isPresent} | uint32_t{isStill} << 1});
    // The search for separate parts neither judges whether the camera shakes nor cuts off black bars.
    record.isShaking = record.hasBorder = false;
    record.topBorder = record.leftBorder = 0;
}

/// Adds the newest frame to both paths: to the first what all strong models share, to the second their mean.
void CameraPathEstimator::AddSharedPath(const MotionModels& models, bool isPresent) {
    PooledVector<const MotionModel*> strong;
    float weight = 0;
    for (size_t i = 0; i < settings_.models.count; ++i)
        if (models[i].weight > totalWeight_ * settings_.strongShare / 100) {
            strong.push_back(&models[i]);
            weight += models[i].weight;
        }
    FrameState& state = frames_.front();
    state.strongModels = static_cast<uint32_t>(strong.size());
    PathFrame &shared = paths_[0].front(), &mean = paths_[1].front();
    shared = mean = {.weight = weight, .isPresent = isPresent};
    for (size_t c = 0; c < kChannels; ++c) {
        float least = INFINITY, most = -INFINITY;
        for (const MotionModel* const model : strong) {
            least = std::min(least, model->motion[c]);
            most = std::max(most, model->motion[c]);
            mean.motion[c] += model->motion[c] * model->weight / weight;
        }
        // If all models move in the same direction, they share the motion of the slowest one; else none.
        const bool allRise = least > 0, allFall = most < 0;
        state.agrees[c] = strong.empty() || allRise || allFall;
        shared.motion[c] = strong.empty() ? 0 : allRise ? least : allFall ? most : 0;
    }
    if (settings_.takesMean) shared.motion = mean.motion;
}

/// Returns the frames around `frame` without a gap, like `FindWindow`, but at least up to frame `output`.
CameraPathEstimator::Window CameraPathEstimator::FindSharedWindow(const Path& path, size_t frame,
                                                                  size_t output) const {
    Window window = FindWindow(path, frame);
    window.start = std::min(window.start, output);
    window.end = output;
    while (window.end < path.size() && path[window.end].isPresent) ++window.end;
    return window;
}

/// Smooths the path of the shared motion, and writes the corrections, which lead there from the mean path.
void CameraPathEstimator::SmoothShared(const SearchedFrame& frame, MotionModels& models,
                                       StabilizationFrameRecord& record) {
    Advance(/*paths=*/2);
    Merge(models);
    AddSharedPath(models, ContinuesScene(frame));
    if (frame.restarts) Restart();
    const size_t output = std::min<size_t>(settings_.delay, frames_.size() - 1);
    const Path &shared = paths_[0], &mean = paths_[1];
    const Window window = FindSharedWindow(shared, settings_.delay, output);
    std::array<float, kChannels> wanted, raw;
    for (size_t c = 0; c < kChannels; ++c) {
        raw[c] = Sum(mean, c, window.start, output);
        AdaptStrength(strengths_[c], shared[output].isPresent, frames_[output].agrees[c]);
        const float strength = std::clamp(strengths_[c], 0.0f, 1.0f);
        const float smooth = Smooth(shared, c, window, output).smooth;
        wanted[c] = Limit((1 - strength) * raw[c] + strength * smooth, raw[c], mean, c, window, output);
    }
    if (settings_.reportsShake)
        DetectShake({wanted[kAcross] - raw[kAcross], wanted[kDown] - raw[kDown]}, record);
    uint32_t code = 0;
    for (uint32_t c = 0; c < kChannels; ++c) code |= PackShare(strengths_[c], 15) << (4 * c);
    Correct(record, mean, window, wanted,
            {.isUsable = !frame.restarts, .code = code, .flags = PackFlags(shared, output, frame.restarts)});
}

/// Packs flags for `DrawPathMeter`. From the lowest bit: a gap in the path; no strong model (by its weight,
/// see `strongShare`); a gap in spite of one; a restart; a still camera; one for each strong model.
uint32_t CameraPathEstimator::PackFlags(const Path& path, size_t output, bool restarts) const {
    const bool isPresent = path[output].isPresent, hasStrong = frames_[output].strongModels != 0;
    uint32_t flags = uint32_t{!isPresent || restarts} | uint32_t{!hasStrong} << 1 |
                     uint32_t{!isPresent && hasStrong && !restarts} << 2 | uint32_t{restarts} << 3 |
                     uint32_t{frames_[output].isStill} << 4;
    for (uint32_t i = 0; i < frames_[output].strongModels; ++i) flags |= 32u << i;
    return flags;
}

/// Judges every ten frames whether the camera shakes, by `deviations` from the smooth path, across and down.
/// Those of a shaking camera differ more from their moving average than from frame to frame.
void CameraPathEstimator::DetectShake(const std::array<float, 2>& deviations,
                                      StabilizationFrameRecord& record) {
    constexpr size_t kFrames = 10;
    constexpr float kLeast = 0.00001f;
    float surprise = 0, changes = 0;
    for (size_t i = 0; i < deviations.size(); ++i) {
        if (deviations_[i].size() == kFrames) deviations_[i].clear();
        deviations_[i].push_back(deviations[i]);
        if (deviations_[i].size() < kFrames) continue;
        surprise += Surprise(deviations_[i], settings_.shakeSmoothing);
        changes += FastChanges(deviations_[i], settings_.shakeLeak);
    }
    if (deviations_[0].size() < kFrames) return;
    shakeRatio_ = changes > kLeast ? surprise / changes : 0;
    record.isShaking = shakeRatio_ > settings_.shakeRange[0] && shakeRatio_ < settings_.shakeRange[1];
    record.isJudged = true;
}

}  // namespace mmd
