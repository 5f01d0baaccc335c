#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/engine/packet_builder.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// The properties that say how many bits pictures may take. Those from `numerator` on exist for each layer.
struct RateProperties {
    uint8_t layers;  ///< that the stream has
    uint8_t method, bufferLevel;
    uint8_t adaptiveQp, percentage, sessionQp;
    std::optional<uint8_t> preEncode, adaptiveStrength, pictureFlag;

    uint8_t numerator, denominator, target, peak, bufferSize;
    struct Qp {
        uint8_t value, minimum, maximum;
    };
    Qp intra, predicted;
    uint8_t maxPictureSize;
    uint8_t option, flagA, flagB;

    /// With the numbers that an interface's property list has for them.
    template <class P>
    static constexpr RateProperties Of() {
        RateProperties rates{
            .layers = P::kTemporalLayerCount,
            .method = P::kRateControlMethod,
            .bufferLevel = P::kInitialBufferLevel,
            .adaptiveQp = P::kAdaptiveQp,
            .percentage = P::kRatePercentage,
            .sessionQp = P::kRateSessionQp,
            .preEncode = {},
            .adaptiveStrength = {},
            .pictureFlag = {},
            .numerator = P::kFrameRateNumerator,
            .denominator = P::kFrameRateDenominator,
            .target = P::kTargetBitrate,
            .peak = P::kPeakBitrate,
            .bufferSize = P::kRateBufferSize,
            .intra = {.value = P::kQpIntra, .minimum = P::kMinQpIntra, .maximum = P::kMaxQpIntra},
            .predicted = {.value = P::kQpInter, .minimum = P::kMinQpInter, .maximum = P::kMaxQpInter},
            .maxPictureSize = P::kMaxPictureSize,
            .option = P::kLayerRateOption,
            .flagA = P::kLayerRateFlagA,
            .flagB = P::kLayerRateFlagB};
        if constexpr (requires { P::kPreEncodeMode; }) {
            rates.preEncode = P::kPreEncodeMode;
            rates.adaptiveStrength = P::kAdaptiveQpStrength;
            rates.pictureFlag = P::kPictureFlag128;
        }
        return rates;
    }
};

/// Keeps an engine's rate control in step with the properties.
class EncodeRates {
public:
    /// `preEncodes`: the GPU can look at pictures before it codes them.
    EncodeRates(const RateProperties& properties, SessionProperties& session, bool preEncodes)
        : properties_(properties), session_(session), preEncodes_(preEncodes) {}

    /// Pictures in so many seconds.
    struct PictureRate {
        uint32_t pictures = 0, seconds = 1;
    };
    // Of all layers together: each has the rate up to its own.
    PictureRate Pictures() const;
    uint32_t MostBits() const;

    /// Writes what has changed, everything at first, and the bounds for a picture of `layer`.
    void Write(PacketBuilder& packets, uint32_t layer, bool isIntra) const;

private:
    uint32_t Layers() const { return session_.Value(properties_.layers); }
    bool IsChosen(uint8_t property, uint32_t layer) const {
        return layer == 0 || session_.IsChosen(property, layer);
    }
    void WriteMethod(PacketBuilder& packets, const PropertyReader& read) const;
    void WriteOptions(PacketBuilder& packets, const PropertyReader& read) const;
    void WriteLayerRate(PacketBuilder& packets, uint32_t layer) const;
    packet::LayerQp ReadLayerQp(uint32_t layer, bool isIntra) const;
    void WriteLayerQp(PacketBuilder& packets, uint32_t layer, bool isIntra) const;

    const RateProperties& properties_;
    SessionProperties& session_;
    const bool preEncodes_;
};

}  // namespace mmd
