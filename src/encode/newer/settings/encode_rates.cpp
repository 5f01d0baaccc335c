#include "encode/newer/settings/encode_rates.h"

#include <algorithm>

namespace mmd {
namespace {

/// `EncodeRateMethod::Constant`: the bit rate stays at its target.
constexpr uint32_t kConstantRate = 3;

/// Makes a frame rate of two properties. Through interface 106, applications may leave them 0: then it is 30.
EncodeRates::FrameRate RateFrom(uint32_t numerator, uint32_t denominator) {
    constexpr uint32_t kDefaultRate = 30;
    return {.pictures = numerator != 0 ? numerator : kDefaultRate, .seconds = std::max(1u, denominator)};
}

}  // namespace

EncodeRates::FrameRate EncodeRates::HighestFrameRate() const {
    // Each layer's rate includes the pictures of the layers below it, so the highest one is the stream's.
    FrameRate most;
    for (uint32_t layer = 0; layer < Layers(); ++layer) {
        if (!IsChosen(properties_.numerator, layer)) continue;
        const FrameRate rate = RateFrom(session_.Value(properties_.numerator, layer),
                                        session_.Value(properties_.denominator, layer));
        if (uint64_t{rate.pictures} * most.seconds > uint64_t{most.pictures} * rate.seconds) most = rate;
    }
    return most;
}

uint32_t EncodeRates::HighestBitrate() const {
    uint32_t most = 0;
    for (uint32_t layer = 0; layer < Layers(); ++layer) {
        for (const uint8_t property : {properties_.target, properties_.peak}) {
            if (IsChosen(property, layer)) most = std::max(most, session_.Value(property, layer));
        }
    }
    return most;
}

/// Writes the settings that are due, and the QP range for a picture of `layer`.
void EncodeRates::Write(PacketBuilder& packets, uint32_t layer, bool isIntra) const {
    // If the general settings are due, the rates of all layers go with them. Through interface 106, the
    // packet with the options comes after the rates, not before them, and for layer 0.
    const bool isInterface106 = packets.Dialect().IsInterface106();
    session_.WriteIfDue(ConfigPart::RateControl, [&](const PropertyReader& read) {
        WriteMethod(packets, read);
        if (!isInterface106) WriteOptions(packets, read);
        session_.Sent().MarkSent(ConfigPart::AllLayers);
        for (uint32_t each = 0; each < SessionProperties::kLayers; ++each) {
            WriteLayerRate(packets, each);
            ReadLayerQp(each, isIntra);  // the QP is due again once one of the properties read here changes
        }
        if (isInterface106) {
            packets.Write(Packet::LayerSelect, packet::LayerSelect{.layer = 0});
            WriteOptions(packets, read);
        }
    });
    if (properties_.pictureFlag) {  // only the engine knows what this flag is for
        session_.WriteIfDue(ConfigPart::PictureFlag, [&](const PropertyReader& read) {
            packets.Write(Packet::PictureFlag, packet::PictureFlag{read(*properties_.pictureFlag)});
        });
    }
    for (uint32_t each = 0; each < SessionProperties::kLayers; ++each) {
        session_.WriteIfDue(ConfigPart::LayerRate << each,
                            [&](const PropertyReader&) { WriteLayerRate(packets, each); });
    }
    for (uint32_t each = 0; each < SessionProperties::kLayers; ++each) {
        session_.WriteIfDue(ConfigPart::LayerQp << each, [&](const PropertyReader&) {
            if (each != layer) WriteLayerQp(packets, each, isIntra);
        });
    }
    // The QP of the picture's own layer is written each time, as intra and predicted pictures have other
    // ranges.
    WriteLayerQp(packets, layer, isIntra);
}

void EncodeRates::WriteMethod(PacketBuilder& packets, const PropertyReader& read) const {
    packets.Write(Packet::RateMethod,
                  packet::RateMethod{.method = read(properties_.method),
                                     .initialBufferLevel = read(properties_.bufferLevel)});
}

/// Writes the packet with adaptive QP, pre-encoding, and two values that only engines know.
void EncodeRates::WriteOptions(PacketBuilder& packets, const PropertyReader& read) const {
    packet::RateOptions options{.adaptiveQp = read(properties_.adaptiveQp),
                                .percentage = read(properties_.percentage),
                                .sessionQp = read(properties_.sessionQp)};
    constexpr uint32_t kAutomatic = 15;  // value of the property; engines have another code for it
    if (preEncodes_ && properties_.preEncode) options.preEncode = read(*properties_.preEncode);
    if (options.preEncode == kAutomatic) options.preEncode = packet::RateOptions::kAutomatic;
    if (options.adaptiveQp != 0 && properties_.adaptiveStrength)
        options.adaptiveStrength = read(*properties_.adaptiveStrength);
    packets.Write(Packet::RateOptions, options);
}

/// Writes a layer's bit rates, per second and per picture, and its frame rate.
void EncodeRates::WriteLayerRate(PacketBuilder& packets, uint32_t layer) const {
    const PropertyReader read(session_, ConfigPart::LayerRate << layer);
    const uint64_t target = read(properties_.target, layer);
    uint64_t peak = read(properties_.peak, layer);
    // At a constant rate, the peak is the target; only interface 106 gets the application's peak even then.
    // And a peak that the application hasn't set must not limit its target.
    const bool isConstant =
        !packets.Dialect().IsInterface106() && session_.Value(properties_.method) == kConstantRate;
    const bool hasDefaultPeak = !session_.IsChosen(properties_.peak, layer);
    if (isConstant || (hasDefaultPeak && peak < target)) peak = target;
    const auto [numerator, denominator] =
        RateFrom(read(properties_.numerator, layer), read(properties_.denominator, layer));

    // The most bits in `denominator` seconds, which are for `numerator` pictures.
    const uint64_t peakBits = peak * denominator;
    packets.Write(Packet::LayerSelect, packet::LayerSelect{layer});
    packets.Write(
        Packet::LayerRate,
        packet::LayerRate{.target = static_cast<uint32_t>(target),
                          .peak = static_cast<uint32_t>(peak),
                          .rateNumerator = numerator,
                          .rateDenominator = denominator,
                          .bufferSize = read(properties_.bufferSize, layer),
                          .targetPerPicture = static_cast<uint32_t>(target * denominator / numerator),
                          .peakPerPicture = static_cast<uint32_t>(peakBits / numerator),
                          // The rest of that division, in units of 2^-32 bits.
                          .peakFraction = static_cast<uint32_t>((peakBits % numerator << 32) / numerator)});
}

/// The QP of a layer's intra or predicted pictures, with its range.
packet::LayerQp EncodeRates::ReadLayerQp(uint32_t layer, bool isIntra) const {
    const PropertyReader read(session_, ConfigPart::LayerQp << layer);
    // Read the values for both types: the part is due again only if a property changes that was read here,
    // and the next picture may be of the other type.
    const auto bounds = [&](const RateProperties::Qp& qp) {
        return std::array{read(qp.value, layer), read(qp.minimum, layer), read(qp.maximum, layer)};
    };
    const std::array intra = bounds(properties_.intra), predicted = bounds(properties_.predicted);
    const auto& [value, minimum, maximum] = isIntra ? intra : predicted;
    return {.value = value,
            .minimum = minimum,
            .maximum = maximum,
            .maxPictureSize = read(properties_.maxPictureSize, layer),
            .option = read(properties_.option, layer),
            .flagA = read(properties_.flagA, layer),
            .flagB = read(properties_.flagB, layer)};
}

void EncodeRates::WriteLayerQp(PacketBuilder& packets, uint32_t layer, bool isIntra) const {
    const packet::LayerQp qp = ReadLayerQp(layer, isIntra);
    packets.Write(Packet::LayerSelect, packet::LayerSelect{layer});
    packets.Write(Packet::LayerQp, qp);
}

}  // namespace mmd
