#pragma once

#include <cstdint>
#include <optional>

#include "encode/newer/engine/packet_builder.h"
#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// Numbers of the properties that control the bit rate; they differ between the interfaces.
struct RateProperties {
    uint8_t layers;  ///< how many temporal layers the stream has
    uint8_t method, bufferLevel;
    uint8_t adaptiveQp, percentage, sessionQp;  ///< only engines know what the last two do
    std::optional<uint8_t> preEncode, adaptiveStrength, pictureFlag;  ///< empty for interface 106

    // Each temporal layer has its own values of the following properties. First frame rate and bit rates.
    uint8_t numerator, denominator, target, peak, bufferSize;
    struct Qp {
        uint8_t value, minimum, maximum;
    };
    Qp intra, predicted;
    uint8_t maxPictureSize;
    uint8_t option, flagA, flagB;  ///< only engines know what these do

    /// From `P`, the list of an interface's property numbers.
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

/// Writes an engine's rate control: the method, and each temporal layer's bit rate and QP range.
class EncodeRates {
public:
    /// `preEncodes`: the engine can encode a smaller copy of each picture first, to plan its bits.
    EncodeRates(const RateProperties& properties, SessionProperties& session, bool preEncodes)
        : properties_(properties), session_(session), preEncodes_(preEncodes) {}

    struct FrameRate {
        uint32_t pictures = 0, seconds = 1;
    };
    // The frame rate and the highest bit rate of the whole stream.
    FrameRate HighestFrameRate() const;
    uint32_t HighestBitrate() const;

    /// Writes the settings that the engine lacks, as they have changed or weren't sent yet, and the range of
    /// the QP for a picture of `layer`. `isIntra`: it is an intra picture, which has a range of its own.
    void Write(PacketBuilder& packets, uint32_t layer, bool isIntra) const;

private:
    uint32_t Layers() const { return session_.Value(properties_.layers); }
    /// Whether a layer's value counts: that of layer 0 always does, others only if the application has set
    /// them.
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
