#pragma once

#include <array>
#include <optional>
#include <vector>

#include "simulator/gpu/programs/light.h"
#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/shading/texture.h"

namespace sim {

/// A picture of a composition. Colours are in the order blue, green, red.
struct Layer {
    Texture picture{{}};                     // a plane, or the luma of a video
    std::optional<Texture> chroma{};         // Cr, then Cb
    std::array<float, 2> chromaScale{1, 1};  // factor from luma's coordinates to those of chroma
    std::array<float, 2> chromaShift{};
    bool keepsChroma = false;  // chroma isn't interpolated
    std::array<std::array<float, 4>, 3>
        toRgb{};  // YUV to RGB: a row of factors and an offset for each colour
    float alpha = 1;
    std::array<float, 2> key{};  // luma key: the video is transparent where its luma is between these
    bool isKeyed = false;
    bool isYuv = false;  // the picture is packed: Cr, Cb and luma
    LightConversion light{};

    /// Sets the chroma plane of a video, or the whole picture if it is packed. Its first component is Cr, the
    /// second Cb.
    void SetChroma(const Texture& texture);
    /// The same for planes with Cb first. Packed pictures have Cb in their second byte, and Cr in the fourth.
    void OrderChroma(const Texture& plane, bool isPacked);
    /// For ten-bit video, whose matrix expects values without the offsets of black and grey.
    void CountFromOrigins();
    bool HasKeyAt(float luma) const;
    Coordinates FindChroma(const Coordinates& luma, uint32_t count) const;
};

/// Kernels compose with blue first, and an image's channel order says where blue is. In kernels that convert
/// transfer functions, half-float images have a fixed order that starts with red.
Texture WithBlueFirst(const Texture& image);

/// Blends layers over each other, from the lowest up.
class LayerBlend {
public:
    explicit LayerBlend(const std::optional<std::array<float, 4>>& background) : background_(background) {}

    /// Gamma of the target: an exponent, and a linear slope near black.
    void SetGamma(float exponent, float slope) {
        exponent_ = exponent;
        slope_ = slope;
    }
    /// Keeps values of videos below black and above white, if the target's format has space for them.
    void KeepCodes(bool hasRoom = true) { hasRoom_ = hasRoom; }
    /// If a composition that keeps such values is converted back to YUV, unscaled chroma isn't interpolated,
    /// so that it stays the same. `step`: distance of two pixels in the picture's coordinates.
    void KeepChroma(Layer& layer, const std::array<float, 2>& step) const;
    void Add(const Layer& layer) { layers_.push_back(layer); }
    const std::vector<Layer>& Layers() const { return layers_; }

    /// `places` has the coordinates of each layer.
    void Compose(std::span<const Coordinates> places, uint32_t count, Texels& colors) const;

private:
    bool KeepsCodesOf(const Layer& video) const {
        return hasRoom_ && exponent_ == 1 && !video.light.IsNeeded();
    }
    void Read(const Layer& layer, const Coordinates& at, uint32_t count, Texels& colors) const;

    const std::optional<std::array<float, 4>> background_;
    std::vector<Layer> layers_;
    float exponent_ = 1;
    float slope_ = 0;
    bool hasRoom_ = false;
};

}  // namespace sim
