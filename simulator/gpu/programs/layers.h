#pragma once

#include <array>
#include <optional>
#include <vector>

#include "simulator/gpu/programs/light.h"
#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/shading/texture.h"

namespace sim {

/// One picture of a composition. Colours are blue, green, red.
struct Layer {
    Texture picture{{}};                     // a plane, or the luma of a video
    std::optional<Texture> chroma{};         // Cr, then Cb
    std::array<float, 2> chromaScale{1, 1};  // its coordinates for those of luma
    std::array<float, 2> chromaShift{};
    bool keepsChroma = false;                     // each pixel has that of its element, unmixed
    std::array<std::array<float, 4>, 3> toRgb{};  // of YUV: what red, green and blue are made of
    float alpha = 1;
    std::array<float, 2> key{};  // a video lets through what lies below where its luma is between these
    bool isKeyed = false;
    bool isYuv = false;  // a plane with Cr, Cb and luma
    LightConversion light{};

    /// The chroma plane of a video, or a packed video as a whole, with Cr first and then Cb.
    void SetChroma(const Texture& texture);
    /// The same in the plane's own order. Packed pictures have Cb in their second byte and Cr in the last
    /// one.
    void OrderChroma(const Texture& plane, bool isPacked);
    /// The matrix gets what is left of ten bits without black and grey.
    void CountFromOrigins();
    bool HasKeyAt(float luma) const;
    Coordinates FindChroma(const Coordinates& luma, uint32_t count) const;
};

/// Kernels compose blue first, and are told by an image's order where that lies. To those that know about
/// light, half floats always come in their own order, which begins with red.
Texture WithBlueFirst(const Texture& image);

/// Blends layers over each other.
class LayerBlend {
public:
    explicit LayerBlend(const std::optional<std::array<float, 4>>& background) : background_(background) {}

    /// The curve of the frame: a power, and near black a line.
    void SetGamma(float exponent, float slope) {
        exponent_ = exponent;
        slope_ = slope;
    }
    /// Videos have codes beyond black and white, which they keep on targets with room for these.
    void KeepCodes(bool hasRoom = true) { hasRoom_ = hasRoom; }
    /// What is drawn with room becomes planes again, which then get their chroma back. `step`: from one pixel
    /// to the next, in the coordinates of the picture.
    void KeepChroma(Layer& layer, const std::array<float, 2>& step) const;
    void Add(const Layer& layer) { layers_.push_back(layer); }
    const std::vector<Layer>& Layers() const { return layers_; }

    /// `places` has coordinates for each layer.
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
