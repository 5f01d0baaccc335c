#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/h264_encoder_records.h"

// Encoding what a display shows, for a wireless display. These commands belong to
// `EncoderInterface::FirstH264` (h264_encoder_records.h). The engine captures the pictures itself, and can
// put the stream into transport packets.
//
// An application asks whether the GPU has such an engine (`EncodeH264Query::kDisplays`), exchanges versions,
// creates the stream, changes its settings, starts it, and then takes and releases outputs like those of
// recordings. `StartDisplay` returns `Busy` while too many pictures are pending: three at most, fewer while
// outputs wait to be released. Without such an engine, an application draws the display into surfaces and
// encodes these with an `EncodeH264Stream` that `isWireless`.

namespace mmd {

/// Argument of `CreateDisplay`. Fields with a flag are only read if that is set.
struct EncodeDisplayRequest {
    /// The newest version of these commands that applications may ask for.
    static constexpr uint32_t kVersion = 0x60000;

    enum Flags : uint32_t { kHasProtection = 1, kHasStreamWord = 4, kHasRecords = 8, kHasPictureWord = 16 };
    /// What outputs contain: transport packets or plain streams, of video and sound together or of one.
    enum Kind : uint32_t {
        kPackets = 1,
        kVideoAndSound = 2,
        kVideoPackets = 3,
        kVideo = 4,
        kSoundPackets = 5,
        kSound = 6
    };

    uint32_t size = sizeof(EncodeDisplayRequest);
    uint32_t flags = 0;
    uint32_t reserved8 = 0;
    uint32_t packetFlavour = 0;   ///< 0 to 2: kind of display that the packets are for
    uint32_t width = 0;           ///< 640 to 1920
    uint32_t height = 0;          ///< 480 to 1088
    uint32_t profile = 77;        ///< profile_idc
    uint32_t level = 40;          ///< 10 times the level
    uint32_t rateNumerator = 30;  ///< pictures per second: 23 to 60
    uint32_t rateDenominator = 1;
    uint32_t reserved40 = 0;
    uint32_t kind = kPackets;
    std::array<uint32_t, 2> reserved48{};
    uint32_t protection = 0;  ///< version of the link's content protection, as BCD; 0: none
    uint32_t streamWord = 0;  ///< passed on to the engine, as `pictureWord`
    uint32_t records = 0;     ///< outputs that may wait for the application; 0: default
    uint32_t pictureWord = 1;
};
static_assert(sizeof(EncodeDisplayRequest) == 72 && offsetof(EncodeDisplayRequest, kind) == 44 &&
              offsetof(EncodeDisplayRequest, protection) == 56);

/// Settings of the stream, which `GetDisplaySettings` reads and `EncodeDisplayChange` changes. They are those
/// of h264_encoder_settings.h; numbered fields have the number of the field there.
struct EncodeDisplaySettings {
    /// Which fields are read and written besides those without a flag.
    enum Flags : uint32_t {
        kHasRefreshed = 1,
        kHasSound = 2,
        kHasBufferBits = 4,
        kHasFullness = 8,
        kHasRateWord16 = 16,
        kHasHighestQp = 32,
        kHasRateWord18 = 64,
        kHasOverlap = 128,
        kHasSlices = 256,
        kHasKept = 512,
        kHasRateWord19 = 1024,
        kHasQpOfI = 2048,
        kHasQpOfP = 4096,
        kHasSearch1 = 8192,
        kHasSearch2 = 16384,
        kHasTiming = 32768
    };

    uint32_t size = sizeof(EncodeDisplaySettings);
    uint32_t flags = 0;
    /// Passed on to the engine. Each `StartDisplay` captures one IDR picture, whatever the period.
    uint32_t idrPeriod = 0;
    uint32_t pictureWord19 = 0;
    uint32_t pictureWord0 = 0;
    uint32_t method = 0;   ///< an `EncodeH264RateSettings::Method`
    uint32_t bitrate = 0;  ///< bits per second
    uint32_t peakBitrate = 0;
    uint32_t ratePeriod = 0;  ///< pictures over which the rate is kept
    uint32_t refreshed = 0;   ///< intra refresh: macroblocks in each picture; 0: none
    uint32_t sound = 0;       ///< bits 0 to 4: 1 LPCM, 2 AAC, 3 AC-3; bits 12 to 15: channels
    uint32_t bufferBits = 0;
    uint32_t fullness = 0;
    uint32_t rateWord16 = 0;
    uint32_t highestQp = 0;
    uint32_t rateWord18 = 0;
    uint32_t refreshesOnce = 0;
    uint32_t macroblocksPerSlice = 0;
    uint32_t keepsBitsPerPicture = 0;
    uint32_t rateWord19 = 0;
    uint32_t qpOfI = 0;
    uint32_t qpOfP = 0;
    std::array<uint32_t, 2> search{};
    uint32_t tellsTiming = 0;
};
static_assert(sizeof(EncodeDisplaySettings) == 100 && offsetof(EncodeDisplaySettings, sound) == 40 &&
              offsetof(EncodeDisplaySettings, tellsTiming) == 96);

/// Argument of `SetDisplaySettings`.
struct EncodeDisplayChange {
    uint32_t size = sizeof(EncodeDisplayChange);
    uint32_t flags = 0;
    EncodeDisplaySettings* settings = nullptr;
    void* further = nullptr;  ///< for tools; else null
};
static_assert(sizeof(EncodeDisplayChange) == 24);

/// What `DescribeDisplays` returns, from version 5 on: kinds of output that the engine has.
struct EncodeDisplayAbilities {
    uint32_t size = sizeof(EncodeDisplayAbilities);
    uint32_t flags = 0;
    uint32_t kindCount = 0;
    std::array<uint32_t, 8> kinds{};  ///< by the engine's own numbers: 0, 1 and 2
};

/// An output of the engine. `GetDisplayOutputs` writes one after the other.
struct EncodeDisplayOutput {
    /// Which of the application's records (the last four fields) are filled in.
    enum Flags : uint32_t {
        kWantsPicture = 1,
        kWantsStatistics = 2,
        kWantsSecondStatistics = 4,
        kWantsThirdStatistics = 8
    };

    /// A record of the application's for further information.
    template <size_t kWords>
    struct Details {
        uint32_t size = sizeof(Details);
        uint32_t flags = 0;
        std::array<uint32_t, kWords> words{};
    };

    uint32_t size = sizeof(EncodeDisplayOutput);
    uint32_t flags = 0;
    uint32_t number = 0;  ///< of the picture
    uint32_t status = 0;  ///< 1: ready; 2: lost
    /// Packets: 1 with video and sound, 2 with video, 3 with sound; without packets: 4 video, 5 sound.
    uint32_t type = 0;
    uint32_t reserved20 = 0;
    const std::byte* data = nullptr;  ///< valid until the output is released
    uint32_t bytes = 0;
    uint32_t reserved36 = 0;
    uint64_t word = 0;              ///< a value of the engine
    Details<2>* picture = nullptr;  ///< type of the picture, and flags
    Details<2>* statistics = nullptr;
    Details<4>* secondStatistics = nullptr;
    Details<5>* thirdStatistics = nullptr;
};
static_assert(sizeof(EncodeDisplayOutput) == 80 && offsetof(EncodeDisplayOutput, picture) == 48);

}  // namespace mmd
