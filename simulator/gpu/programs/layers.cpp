/*
 * Reads layers as RGB and blends them in order onto a background. A layer needs its picture before
 * SetChroma, which derives the chroma scale from it, and its chroma before KeepChroma. Compose
 * then calls Read for each layer to sample it, convert it and find its alpha, and mixes the result
 * over the colours so far. The coordinates given to Compose must match the layers by index.
 */
#include "simulator/gpu/programs/layers.h"

#include <algorithm>
#include <cmath>

namespace sim {
namespace {

void Multiply(Lane& lane, float factor, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) lane[i] *= factor;
}

void ConvertYuv(const Layer& layer, uint32_t count, Texels& colors) {
    // The results overwrite the samples. Without this copy, the second channel would be computed
    // from the result of the first.
    const Texels yuv = colors;
    for (uint32_t channel = 0; channel < 3; ++channel) {
        const auto& row = layer.toRgb[2 - channel];
        Lane& out = colors.*kLanes[channel];
        for (uint32_t i = 0; i < count; ++i)
            out[i] = row[0] * yuv.z[i] + row[1] * yuv.y[i] + row[2] * yuv.x[i] + row[3];
    }
}

/// Moves coordinates to the centres of the texels that they are in.
void MoveToTexels(const Texture& texture, Coordinates& at, uint32_t count) {
    const auto move = [count](Lane& lane, uint32_t size) {
        for (uint32_t i = 0; i < count; ++i)
            lane[i] = (std::floor(lane[i] * float(size)) + 0.5f) / float(size);
    };
    move(at.x, texture.Width());
    move(at.y, texture.Height());
}

}  // namespace

void Layer::SetChroma(const Texture& texture) {
    chroma.emplace(texture);
    // With an odd size, the last chroma sample extends one pixel beyond the picture.
    const auto part = [](uint32_t pixels, uint32_t texels) {
        // A picture 5 pixels wide with 3 chroma texels gets 5 / 6, so its right edge falls in the
        // middle of the last texel.
        return pixels == texels ? 1 : float(pixels) / float(2 * texels);
    };
    chromaScale = {part(picture.Width(), texture.Width()), part(picture.Height(), texture.Height())};
}

void Layer::OrderChroma(const Texture& plane, bool isPacked) {
    // Afterwards both layouts fit the same matrix: y goes with row[1] and x with row[2].
    SetChroma(plane.Selecting(isPacked ? std::array<uint32_t, 4>{3, 1, 2, 3}
                                       : std::array<uint32_t, 4>{1, 0, 2, 3}));
    // With 8 pixels and 4 chroma texels, the centre of pixel 0 moves from 1/16 to 1/8, the centre
    // of the first texel.
    if (isPacked)
        chromaShift[0] = 0.25f / float(plane.Width());  // chroma is sited at the left pixel of a pair
}

// Moves the subtraction of the origins into the constant part, as row * (value - origin) equals
// row * value - row * origin. A second call would subtract them again.
void Layer::CountFromOrigins() {
    for (auto& row : toRgb)
        for (size_t part = 0; part < 3; ++part) row[3] -= row[part] * programs::kOriginsInTenBits[part];
}

// An upper limit of 0 turns the key off, even for luma 0. Otherwise both limits belong to the
// range, with a margin for rounding.
bool Layer::HasKeyAt(float luma) const {
    constexpr float kRounding = 1e-5f;
    return key[1] > 0 && luma >= key[0] - kRounding && luma <= key[1] + kRounding;
}

Coordinates Layer::FindChroma(const Coordinates& luma, uint32_t count) const {
    Coordinates at;
    for (uint32_t i = 0; i < count; ++i) {
        at.x[i] = luma.x[i] * chromaScale[0] + chromaShift[0];
        at.y[i] = luma.y[i] * chromaScale[1] + chromaShift[1];
    }
    return at;
}

Texture WithBlueFirst(const Texture& image) {
    const Format& format = image.GetImage().format;
    const bool isHalfFloat = format.number == Number::Float && format.bits[3] == 16;
    return isHalfFloat ? image.Selecting({2, 1, 0, 3}) : image;
}

void LayerBlend::KeepChroma(Layer& layer, const std::array<float, 2>& step) const {
    constexpr float kExact = 0.01f;
    const auto isWhole = [](float texels) { return std::abs(texels - 1) < kExact; };
    // The shift that OrderChroma sets for packed chroma is a quarter of a texel, so those layers
    // count as moved and stay interpolated.
    const bool isMoved = std::abs(layer.chromaShift[0] * float(layer.chroma->Width())) > kExact ||
                         std::abs(layer.chromaShift[1] * float(layer.chroma->Height())) > kExact;
    layer.keepsChroma = KeepsCodesOf(layer) && !isMoved && isWhole(step[0] * float(layer.picture.Width())) &&
                        isWhole(step[1] * float(layer.picture.Height()));
}

void LayerBlend::Read(const Layer& layer, const Coordinates& at, uint32_t count, Texels& colors) const {
    if (!layer.chroma) {
        layer.picture.Sample(at, count, colors);
        if (layer.isYuv) ConvertYuv(layer, count, colors);
        layer.light.Apply(colors, count);
        return Multiply(colors.w, layer.alpha, count);
    }
    Texels luma, chroma;
    layer.picture.Sample(at, count, luma);
    Coordinates chromaAt = layer.FindChroma(at, count);
    if (layer.keepsChroma) MoveToTexels(*layer.chroma, chromaAt, count);
    layer.chroma->Sample(chromaAt, count, chroma);
    const bool keepsCodes = KeepsCodesOf(layer);
    for (uint32_t channel = 0; channel < 3; ++channel) {
        const auto& row = layer.toRgb[2 - channel];
        Lane& out = colors.*kLanes[channel];
        for (uint32_t i = 0; i < count; ++i) {
            const float value = row[0] * luma.x[i] + row[1] * chroma.y[i] + row[2] * chroma.x[i] + row[3];
            out[i] = keepsCodes ? value : std::clamp(value, 0.0f, 1.0f);
        }
        if (exponent_ == 1) continue;
        for (uint32_t i = 0; i < count; ++i) {
            // With an exponent of 0.5 and a slope of 4, 0.01 gives min(0.1, 0.04) = 0.04 on the
            // line, and 0.25 gives min(0.5, 1) = 0.5 on the curve.
            const float curve = std::pow(out[i], exponent_), line = slope_ * out[i];
            if (slope_ >
                0)  // near black the line lies below curves that lighten, and above those that darken
                out[i] = exponent_ < 1 ? std::min(curve, line) : std::max(curve, line);
            else
                out[i] = curve;
        }
    }
    layer.light.Apply(colors, count);
    // The key is compared with luma as sampled, before matrix and curve.
    for (uint32_t i = 0; i < count; ++i) {
        colors.w[i] = layer.isKeyed && layer.HasKeyAt(luma.x[i]) ? 0 : layer.alpha;
    }
}

void LayerBlend::Compose(std::span<const Coordinates> places, uint32_t count, Texels& colors) const {
    for (size_t channel = 0; channel < 4; ++channel)
        (colors.*kLanes[channel]).fill(background_ ? (*background_)[channel] : 0);
    for (size_t i = 0; i < layers_.size(); ++i) {
        Texels layer;
        Read(layers_[i], places[i], count, layer);
        // Without a background, the lowest layer uses only its constant alpha, so neither its
        // texture's alpha nor a key makes holes, and the result is opaque.
        if (i == 0 && !background_) {
            layer.w.fill(layers_[0].alpha);
            colors.w.fill(1);
        }
        for (uint32_t k = 0; k < count; ++k) layer.w[k] = std::clamp(layer.w[k], 0.0f, 1.0f);
        // Alpha isn't mixed: the result keeps that of the background, or 1. A colour of 0.2 under
        // 0.6 with alpha 0.25 becomes 0.3.
        for (const auto lane : {&Texels::x, &Texels::y, &Texels::z}) {
            const Lane &from = layer.*lane, &alpha = layer.w;
            Lane& to = colors.*lane;
            for (uint32_t k = 0; k < count; ++k) to[k] += (from[k] - to[k]) * alpha[k];
        }
    }
}

}  // namespace sim
