#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <gtest/gtest.h>
#include <optional>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "encode/newer/settings/h264_properties.h"
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"
#include "support/strict_hevc.h"

// Streams over connections that lose pictures, many in a row. The encoder keeps pictures as long-term
// references, so the stream can continue from one that the viewer has received, without a key picture.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

namespace mmd::outages_test {
namespace {

using sim::PropertyEncoder;
using sim::VideoEncoder;

constexpr uint32_t kWidth = 192, kHeight = 128;

/// How the application wants a picture to be coded: the index under which it becomes a long-term reference,
/// and that of the only reference that it may use.
struct Wish {
    std::optional<uint32_t> keepAs{}, referTo{};
};
/// A picture's part of the stream, and what the encoder reports about it.
struct CodedPicture {
    sim::ByteList data{};
    std::optional<uint32_t> keptAs{};  ///< its index if it became a long-term reference
    bool isAsWished = true;            ///< as far as the encoder reports it
};

struct Stream {
    uint32_t layers;        ///< temporal layers
    uint32_t keptPictures;  ///< long-term references
    /// `kLongTermMode`; 0: a picture that refers to one long-term reference drops the others, 1: they stay
    uint32_t mode = 1;
};

/// An encoder of any generation.
class Encoder {
public:
    virtual ~Encoder() = default;
    /// Encodes a picture. Returns nothing if the wish can't be met.
    virtual std::optional<CodedPicture> Encode(sim::SurfaceHandle picture, const Wish& wish) = 0;

    bool forgets = false;  ///< a reference to one kept picture drops the others
};

/// An encoder whose settings are properties, with their ids in `Property`. Not every one has all of them.
template <class Property, PropertyEncoder::Interface kInterface>
class NewerEncoder final : public Encoder {
public:
    NewerEncoder(sim::Dx9Device& device, const Stream& stream) : encoder_(device, kInterface) {
        Set(Property::kWidth, kWidth);
        Set(Property::kHeight, kHeight);
        if constexpr (requires { Property::kNumRefFrames; }) {
            // Short-term references that so many layers need.
            constexpr std::array<uint32_t, 5> kForLayers{0, 1, 1, 2, 4};
            Set(Property::kNumRefFrames, kForLayers[stream.layers] + stream.keptPictures);
        }
        if constexpr (requires { Property::kPocType; })  // pic_order_cnt_type 2 in streams with three layers
            Set(Property::kPocType, stream.layers % 3 == 0 ? 2 : 0);
        Set(Property::kTemporalLayerCount, stream.layers);
        Set(Property::kActiveTemporalLayers, stream.layers);
        Set(Property::kLongTermCount, stream.keptPictures);
        if constexpr (requires { Property::kLongTermMode; }) {
            Set(Property::kLongTermMode, stream.mode);
            forgets = stream.mode == 0;
        } else {
            forgets = true;  // the decode engine's own interface has no other mode
        }
        EXPECT_EQ(encoder_.SetState(PropertyEncoder::kRunning), 0u);
    }

    std::optional<CodedPicture> Encode(sim::SurfaceHandle picture, const Wish& wish) override {
        Set(Property::kMarkLongTerm, wish.keepAs.has_value());
        Set(Property::kLongTermIndex, wish.keepAs.value_or(0));
        Set(Property::kUseLongTermOnly, wish.referTo.has_value());
        Set(Property::kLongTermMask, 1u << wish.referTo.value_or(0));
        encoder_.SetSurface(Property::kInputPicture, picture);
        if (encoder_.Encode() != 0) return {};
        // Collect the output, with what the encoder reports about long-term references.
        CodedPicture coded;
        while (const auto output = encoder_.Poll()) {
            coded.data.insert(coded.data.end(), output->data.begin(), output->data.end());
            const auto index = static_cast<int32_t>(Get(OutputProperty::LongTermIndex));
            if (index >= 0) coded.keptAs = static_cast<uint32_t>(index);
            if (!wish.referTo) continue;
            // H.264 encoders report the references of a picture as a mask, and HEVC encoders the index of
            // one.
            const uint32_t wanted =
                kInterface == PropertyEncoder::Interface::H264 ? 1u << *wish.referTo : *wish.referTo;
            coded.isAsWished &= Get(OutputProperty::LongTermMask) == wanted;
        }
        return coded;
    }

private:
    uint32_t Get(OutputProperty output) {
        constexpr uint32_t kFirst = kInterface == PropertyEncoder::Interface::Hevc
                                        ? EncodeHevcProperty::kFirstOutput
                                        : EncodeH264Property::kFirstOutput;
        PropertyEncoder::Value value;
        EXPECT_EQ(encoder_.Get(kFirst + static_cast<uint32_t>(output), value), 0u);
        return static_cast<uint32_t>(value.value);
    }
    void Set(uint32_t property, uint64_t value) { EXPECT_EQ(encoder_.Set(property, value), 0u) << property; }

    PropertyEncoder encoder_;
};

/// The first encode engine, which reports nothing about long-term references.
class FirstEncoder final : public Encoder {
public:
    FirstEncoder(sim::Dx9Device& device, const Stream& stream)
        : encoder_(device, {.width = kWidth,
                            .height = kHeight,
                            .longTerm = stream.keptPictures,
                            .layers = stream.layers == 1 ? 0 : stream.layers}) {
        using namespace encode_test::record_fields;
        const sim::ApplicationRecord pattern(kLayerSettingsBytes, {{kHighestLayer, stream.layers - 1}}),
            withoutKeyPictures(kPictureSettingsBytes, {{kCabac, 1}});
        if (stream.layers != 1) {
            EXPECT_EQ(encoder_.SetParameters(VideoEncoder::kLayers, pattern), 0u);
        }
        EXPECT_EQ(encoder_.SetParameters(VideoEncoder::kPictures, withoutKeyPictures), 0u);
    }

    std::optional<CodedPicture> Encode(sim::SurfaceHandle picture, const Wish& wish) override {
        VideoEncoder::Request request{.keepAs = wish.keepAs};
        if (wish.referTo) request.useOnly = 1u << *wish.referTo;
        if (encoder_.Encode(picture, request) != 0) return {};
        CodedPicture coded{.keptAs = wish.keepAs};
        encoder_.Collect(coded.data);
        return coded;
    }

private:
    VideoEncoder encoder_;
};

/// Decoders for a codec's streams, also without their upper layers.
struct Player {
    std::vector<sim::Frame> (*decode)(sim::ByteView stream);
    std::vector<uint32_t> (*readLayers)(sim::ByteView stream);  ///< the temporal layer of each picture
    sim::ByteList (*dropLayers)(sim::ByteView stream, uint32_t highest);
};
template <auto kRead>
std::vector<uint32_t> ReadLayers(sim::ByteView stream) {
    std::vector<uint32_t> layers;
    for (const auto& picture : kRead(stream).pictures) layers.push_back(picture.layer);
    return layers;
}
constexpr Player kH264Player{sim::DecodeH264, ReadLayers<strict::h264::Read>, strict::h264::DropLayers};
constexpr Player kHevcPlayer{sim::DecodeHevc, ReadLayers<strict::hevc::Read>, strict::hevc::DropLayers};

/// An application that sends a stream to a viewer, and loses pictures on the way. The viewer reports what it
/// has received, some pictures later. After a loss, the application has a picture refer to one that the
/// viewer has. `Up(n)` is a random number from 0 to n, and `Chance(p)` is true in p percent of its calls.
class LossyConnection : encode_test::Dice {
public:
    LossyConnection(sim::Dx9Device& device, Encoder& encoder, uint32_t keptPictures, uint32_t seed)
        : Dice(seed),
          device_(device),
          encoder_(encoder),
          surface_(device.CreateSurface({.width = kWidth, .height = kHeight})),
          delay_(1 + Up(12)),
          alwaysRefersToSeen_(Chance(50) && !encoder.forgets),
          loss_(Chance(50) ? 0 : Up(20)),
          kept_(keptPictures) {}
    ~LossyConnection() { device_.DestroySurface(surface_); }

    /// Sends pictures with `outages` during which all of them are lost.
    void Run(uint32_t outages) {
        // Before an outage and at the end, the viewer's reports need time to arrive: at least twice their
        // delay.
        for (uint32_t i = 0; i < outages; ++i) {
            Send(2 * delay_ + Up(20), /*arrive=*/true);
            Send(Chance(50) ? 1 + Up(30) : 1 + Up(999), /*arrive=*/false);
        }
        Send(2 * delay_ + 20, /*arrive=*/true);
    }
    /// Expects that a viewer that drops the layers above `highest` sees all intact pictures of the other
    /// layers.
    void ExpectShown(const Player& player, uint32_t highest) const {
        const std::vector<uint32_t> layers = player.readLayers(stream_);
        ASSERT_EQ(layers.size(), arrived_.size());
        const std::vector<sim::Frame> shown = player.decode(player.dropLayers(stream_, highest));
        auto next = shown.begin();
        for (size_t i = 0; i < layers.size(); ++i) {
            if (layers[i] > highest || !pictures_[arrived_[i].first].isGood) continue;
            next = std::find(next, shown.end(), arrived_[i].second);
            ASSERT_NE(next, shown.end())
                << "picture " << arrived_[i].first << " of " << pictures_.size() << " isn't shown";
            ++next;
        }
    }

private:
    struct Picture {
        bool hasArrived = false;
        bool isGood = false;  ///< it has arrived with all pictures that it refers to
    };

    /// Sends so many pictures. If `arrive` is set, all of them arrive but those that are lost by chance.
    void Send(uint32_t pictures, bool arrive) {
        for (uint32_t i = 0; i < pictures && !testing::Test::HasFatalFailure(); ++i)
            SendOne(pictures_.empty() || (arrive && !Chance(loss_)));
    }
    void SendOne(bool arrives) {
        // The viewer's report about an earlier picture arrives. It decides what the next one may refer to.
        const auto number = static_cast<uint32_t>(pictures_.size());
        if (number >= delay_ && pictures_[number - delay_].hasArrived) heard_ = number - delay_;
        const std::optional<uint32_t> seen = LatestSeen();
        Wish wish{.keepAs = ChooseNumber(seen)};
        // The viewer has reported a broken picture that was sent after the last repair.
        const bool needsRepair = heard_ && !pictures_[*heard_].isGood && lastRepair_ <= *heard_;
        if (alwaysRefersToSeen_ || needsRepair) wish.referTo = seen;
        if (wish.referTo) lastRepair_ = number;

        // Lost pictures aren't compared. They change only with every 32nd number, which saves time.
        const sim::Frame frame = encode_test::DrawPicture(arrives ? number : number | 31, kWidth, kHeight);
        sim::DrawFrame(device_.View(surface_), frame);
        std::optional<CodedPicture> coded = encoder_.Encode(surface_, wish);
        if (!coded) {  // not every picture can be kept
            wish.keepAs.reset();
            coded = encoder_.Encode(surface_, wish);
        }
        ASSERT_TRUE(coded && coded->isAsWished) << "picture " << number;
        // Note which pictures are long-term references now, and whether the viewer can decode this one.
        for (uint32_t i = 0; i < kept_.size() && wish.referTo && encoder_.forgets; ++i)
            if (i != wish.referTo) kept_[i].reset();
        if (coded->keptAs) kept_.at(*coded->keptAs) = number;

        viewerHasAll_ = arrives && (viewerHasAll_ || wish.referTo);
        pictures_.push_back({arrives, viewerHasAll_});
        if (!arrives) return;
        stream_.insert(stream_.end(), coded->data.begin(), coded->data.end());
        arrived_.emplace_back(number, frame);
    }
    /// The index of the latest kept picture that the viewer is known to have.
    std::optional<uint32_t> LatestSeen() const {
        std::optional<uint32_t> latest;
        for (uint32_t i = 0; i < kept_.size(); ++i) {
            const bool isSeen = kept_[i] && heard_ && *kept_[i] <= *heard_ && pictures_[*kept_[i]].isGood;
            if (isSeen && (!latest || *kept_[i] > *kept_[*latest])) latest = i;
        }
        return latest;
    }
    /// Chooses a long-term index that may be overwritten.
    std::optional<uint32_t> ChooseNumber(std::optional<uint32_t> seen) {
        if (!pictures_.empty() && Chance(50)) return {};
        for (uint32_t i = 0; i < kept_.size(); ++i) {
            const bool isOnItsWay = kept_[i] && (!heard_ || *kept_[i] > *heard_);
            if (i != seen && !isOnItsWay) return i;
        }
        return {};
    }

    sim::Dx9Device& device_;
    Encoder& encoder_;
    const sim::SurfaceHandle surface_;
    const uint32_t delay_;                       ///< of the viewer's reports, in pictures
    const bool alwaysRefersToSeen_;              ///< or only after a loss
    const uint32_t loss_;                        ///< percent of the pictures, besides outages
    std::vector<std::optional<uint32_t>> kept_;  ///< the picture under each index
    std::vector<Picture> pictures_;
    std::optional<uint32_t> heard_;  ///< the latest picture that the viewer has reported
    uint32_t lastRepair_ = 0;        ///< the latest picture that referred to one that the viewer has
    bool viewerHasAll_ = true;       ///< the viewer has everything that the next picture needs
    sim::ByteList stream_;
    std::vector<std::pair<uint32_t, sim::Frame>> arrived_;
};

/// Streams with one to four layers lose pictures. From the first picture on that refers to one that the
/// viewer has, it must see correct pictures again, also if it drops upper layers.
template <class T>
void ExpectRecovery(const sim::Chip& chip, const Player& player) {
    constexpr uint32_t kOutages = 2, kLayers = 4;
    const auto [first, end] = encode_test::RandomSeeds(kLayers);
    sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    for (uint32_t seed = first; seed < end && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        // One to four temporal layers, and two to four long-term references.
        const Stream stream{.layers = 1 + seed % kLayers, .keptPictures = 2 + seed / kLayers % 3};
        T encoder(dx9, stream);
        LossyConnection connection(dx9, encoder, stream.keptPictures, seed);
        connection.Run(kOutages);
        for (uint32_t highest = 0; highest < stream.layers && !testing::Test::HasFailure(); ++highest) {
            SCOPED_TRACE(testing::Message() << highest + 1 << " of " << stream.layers << " layers");
            connection.ExpectShown(player, highest);
        }
    }
}

using Interface = PropertyEncoder::Interface;
using H264 = NewerEncoder<H264Property, Interface::H264>;
using Hevc = NewerEncoder<Hevc102Property, Interface::Hevc>;
using DecodeEngineHevc = NewerEncoder<Hevc106Property, Interface::DecodeEngineHevc>;

TEST(LossyNetworks, H264StreamsRecoverByLongTermReferences) {
    ExpectRecovery<H264>(sim::kChip146, kH264Player);
}
TEST(LossyNetworks, HevcStreamsRecoverByLongTermReferences) {
    ExpectRecovery<Hevc>(sim::kChip146, kHevcPlayer);
}
TEST(LossyNetworks, HevcStreamsOfTheDecodeEngineRecoverByLongTermReferences) {
    ExpectRecovery<DecodeEngineHevc>(sim::kChip141, kHevcPlayer);
}
TEST(LossyNetworks, H264StreamsOfTheFirstEncodeEngineRecoverByLongTermReferences) {
    ExpectRecovery<FirstEncoder>(sim::kChip130, kH264Player);
}

/// A picture of an upper layer can't become a long-term reference, so the next one of the lowest layer would
/// get its index. But if that refers to the long-term reference with this index, it mustn't replace it.
template <class T>
void ReferToTheOnlyReference(const sim::Chip& chip) {
    sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const sim::SurfaceHandle picture = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    // Of two layers, each second picture is in the upper one.
    T encoder(dx9, {.layers = 2, .keptPictures = 1});
    EXPECT_EQ(encoder.Encode(picture, {.keepAs = 0})->keptAs, 0u);
    EXPECT_EQ(encoder.Encode(picture, {.keepAs = 0})->keptAs, std::nullopt);
    EXPECT_EQ(encoder.Encode(picture, {.referTo = 0})->keptAs, std::nullopt)
        << "the viewer may not receive this picture, and needs the old reference then";
}
TEST(LongTermReferences, AreNotReplacedByAPictureThatRefersToThem) {
    ReferToTheOnlyReference<H264>(sim::kChip146);
    ReferToTheOnlyReference<Hevc>(sim::kChip146);
    ReferToTheOnlyReference<DecodeEngineHevc>(sim::kChip141);
}

/// Two pictures become long-term references, and a third one refers to the first of them only. Then the other
/// one can't be used any more, unless the application has asked to keep it.
template <class T>
void ReferToOneOfTwoReferences(const sim::Chip& chip) {
    sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    const sim::SurfaceHandle picture = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    for (const uint32_t mode : {0u, 1u}) {  // `Stream::mode`; 1: the application wants to keep the others
        T encoder(dx9, {.layers = 1, .keptPictures = 2, .mode = mode});
        for (const Wish& wish : {Wish{.keepAs = 0}, {.keepAs = 1}, {.referTo = 0}})
            EXPECT_TRUE(encoder.Encode(picture, wish)->isAsWished);
        EXPECT_EQ(encoder.Encode(picture, {.referTo = 1})->isAsWished, !encoder.forgets);
    }
}
TEST(LongTermReferences, AreDroppedAfterAPictureRefersOnlyToAnotherOne) {
    ReferToOneOfTwoReferences<H264>(sim::kChip146);
    ReferToOneOfTwoReferences<Hevc>(sim::kChip146);
    ReferToOneOfTwoReferences<DecodeEngineHevc>(sim::kChip141);
}

}  // namespace
}  // namespace mmd::outages_test
