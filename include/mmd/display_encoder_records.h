#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/h264_encoder_records.h"

// What a display shows, as a stream for another display. The first H.264 encoder has commands for that; its
// engine takes the pictures itself, and puts the stream into transport packets where that is wanted.
//
// An application asks whether there is such an engine (`EncodeH264Query::kDisplays`), exchanges versions,
// makes the stream, changes its settings, starts it, and then takes outputs and releases them like those of
// recordings. The simulated engine takes a picture with each start. A start is `Busy` while the engine has no
// room for another picture: three may be on their way, fewer where outputs wait to be released. Where there
// is no such engine, applications draw the display into surfaces and send them to an `EncodeH264Stream` that
// `isWireless`.

namespace mmd {

struct EncodeDisplayRequest {
    /// The newest version of these commands that applications may ask for.
    static constexpr uint32_t kVersion = 0x60000;

    enum Flags : uint32_t { kHasProtection = 1, kHasStreamWord = 4, kHasRecords = 8, kHasPictureWord = 16 };
    /// What outputs hold. Pictures and sound come together or apart.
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
    uint32_t packetFlavour = 0;  ///< 0 to 2: which displays the packets are for
    uint32_t width = 0;          ///< 640 to 1920
    uint32_t height = 0;         ///< 480 to 1088
    uint32_t profile = 77;
    uint32_t level = 40;
    uint32_t rateNumerator = 30;  ///< 23 to 60 pictures in a second
    uint32_t rateDenominator = 1;
    uint32_t reserved40 = 0;
    uint32_t kind = kPackets;
    std::array<uint32_t, 2> reserved48{};
    uint32_t protection = 0;  ///< version of the link's content protection in BCD; 0: there is none
    uint32_t streamWord = 0;
    uint32_t records = 0;  ///< outputs that can wait; 0: as many as usual
    uint32_t pictureWord = 1;
};
static_assert(sizeof(EncodeDisplayRequest) == 72 && offsetof(EncodeDisplayRequest, kind) == 44 &&
              offsetof(EncodeDisplayRequest, protection) == 56);

/// The same settings as in h264_encoder_settings.h. Words with a number have that of the record there.
struct EncodeDisplaySettings {
    /// Fields with a flag are only read and written with it.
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
    uint32_t idrPeriod = 0;  ///< pictures; 0: only the first one, and each start's
    uint32_t pictureWord19 = 0;
    uint32_t pictureWord0 = 0;
    uint32_t method = 0;   ///< `EncodeH264RateSettings::Method`
    uint32_t bitrate = 0;  ///< bits per second
    uint32_t peakBitrate = 0;
    uint32_t ratePeriod = 0;  ///< pictures
    uint32_t refreshed = 0;   ///< macroblocks that each picture refreshes; 0: none
    uint32_t sound = 0;       ///< lowest five bits: 1 LPCM, 2 AAC, 3 AC-3; bits 12 to 15: channels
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

struct EncodeDisplayChange {
    uint32_t size = sizeof(EncodeDisplayChange);
    uint32_t flags = 0;
    EncodeDisplaySettings* settings = nullptr;
    void* further = nullptr;  ///< for tools
};
static_assert(sizeof(EncodeDisplayChange) == 24);

/// From version 5 on.
struct EncodeDisplayAbilities {
    uint32_t size = sizeof(EncodeDisplayAbilities);
    uint32_t flags = 0;
    uint32_t kindCount = 0;
    std::array<uint32_t, 8> kinds{};
};

/// Outputs lie one after the other.
struct EncodeDisplayOutput {
    enum Flags : uint32_t {
        kWantsPicture = 1,
        kWantsStatistics = 2,
        kWantsSecondStatistics = 4,
        kWantsThirdStatistics = 8
    };

    /// What the application wants to know besides; each with room for it.
    template <size_t kWords>
    struct Details {
        uint32_t size = sizeof(Details);
        uint32_t flags = 0;
        std::array<uint32_t, kWords> words{};
    };

    uint32_t size = sizeof(EncodeDisplayOutput);
    uint32_t flags = 0;
    uint32_t number = 0;
    uint32_t status = 0;  ///< 1: ready; 2: lost
    uint32_t type = 0;    ///< packets: 1 of both, 2 of video, 3 of sound; without packets: 4 video, 5 sound
    uint32_t reserved20 = 0;
    const std::byte* data = nullptr;
    uint32_t bytes = 0;
    uint32_t reserved36 = 0;
    uint64_t word = 0;              ///< the engine's
    Details<2>* picture = nullptr;  ///< its type, and flags
    Details<2>* statistics = nullptr;
    Details<4>* secondStatistics = nullptr;
    Details<5>* thirdStatistics = nullptr;
};
static_assert(sizeof(EncodeDisplayOutput) == 80 && offsetof(EncodeDisplayOutput, picture) == 48);

}  // namespace mmd
