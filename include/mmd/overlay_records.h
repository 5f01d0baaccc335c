#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/host_records.h"

// Video on an overlay of the display: the blocks of the entries that the host calls, the records of its
// overlay callbacks, and what the kernel-mode driver is told where the host has no part in it. Bytes without
// a name are 0.

namespace mmd {

struct HostColorKey {
    uint32_t low = 0;
    uint32_t high = 0;
};

/// What an application asks to show, and where.
struct HostOverlayPicture {
    enum Flags : uint32_t { kDestinationKey = 0x3, kSourceKey = 0xC };  ///< on with either bit

    HostHandle resource = 0;
    uint32_t subresource = 0;
    HostRect destination{};
    HostRect source{};
    HostColorKey destinationKey{};
    HostColorKey sourceKey{};
    uint32_t flags = 0;
};
static_assert(sizeof(HostOverlayPicture) == 64 && offsetof(HostOverlayPicture, flags) == 60);

/// A device has one overlay at a time, that of composed frames included. Until it is destroyed, a request for
/// another one fails, and applications get no new surfaces for overlays of another format.
struct HostCreateOverlayRequest {
    uint32_t displaySource = 0;
    HostOverlayPicture picture{};
    Ticket overlay = Ticket::None;  ///< out
};
static_assert(sizeof(HostCreateOverlayRequest) == 80 && offsetof(HostCreateOverlayRequest, overlay) == 72);

struct HostUpdateOverlayRequest {
    Ticket overlay = Ticket::None;
    HostOverlayPicture picture{};
};
static_assert(sizeof(HostUpdateOverlayRequest) == 72);

struct HostFlipOverlayRequest {
    enum Flags : uint32_t { kEvenField = 1, kOddField = 2 };

    Ticket overlay = Ticket::None;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t flags = 0;
};
static_assert(sizeof(HostFlipOverlayRequest) == 24);

struct HostDestroyOverlayRequest {
    Ticket overlay = Ticket::None;
};

/// Brightness from 0 to 10,000, contrast and saturation to 20,000, hue from -180 to 180, gamma from 1 to 500.
/// The entries that read and set them answer `kInvalidArgument`, also when all was done.
struct HostOverlayColors {
    enum Flags : uint32_t {
        kBrightness = 0x1,
        kContrast = 0x2,
        kHue = 0x4,
        kSaturation = 0x8,
        kGamma = 0x20
    };

    Ticket overlay = Ticket::None;
    uint64_t reserved8 = 0;
    int32_t brightness = 0;
    int32_t contrast = 0;
    int32_t hue = 0;
    int32_t saturation = 0;
    int32_t sharpness = 0;  ///< not served
    int32_t gamma = 0;
    int32_t colorEnable = 0;  ///< not served
    uint32_t flags = 0;
};
static_assert(sizeof(HostOverlayColors) == 48 && offsetof(HostOverlayColors, flags) == 44);

/// A display plane's picture: the colours that let it or the desktop through, and how it lies in memory.
struct OverlayDescription {
    enum Flags : uint32_t { kShownByHost = 1 << 5, kShownByDriver = 1 << 9 };

    uint32_t size = sizeof(OverlayDescription);
    uint32_t sourceKeyOn = 0;
    uint32_t sourceKeyHigh = 0;
    uint32_t sourceKeyLow = 0;
    uint32_t destinationKeyOn = 0;
    uint32_t destinationKeyHigh = 0;
    uint32_t destinationKeyLow = 0;
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< in elements of 32 bits
    uint32_t flags = 0;
    uint32_t layout = 0;
    uint32_t reserved52[3]{};
};
static_assert(sizeof(OverlayDescription) == 64);

/// All that is known of a plane. It travels in the graphics stream, in data that the GPU steps over, for
/// displays that take flips from there.
struct OverlayState {
    enum Changes : uint32_t { kSourceKey = 0x1, kDestinationKey = 0x2, kPicture = 0x1C, kDestination = 0x20 };

    uint32_t size = sizeof(OverlayState);
    uint32_t changes = 0;
    uint32_t displaySource = 0;
    uint32_t flip = 0;
    uint32_t reserved16 = 0;
    uint32_t sourceKeyOn = 0;
    uint32_t sourceKeyHigh = 0;
    uint32_t sourceKeyLow = 0;
    uint32_t destinationKeyOn = 0;
    uint32_t destinationKeyHigh = 0;
    uint32_t destinationKeyLow = 0;
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pitch = 0;
    uint32_t flags = 0;
    uint32_t layout = 0;
    HostRect destination{};
    uint32_t reserved84[19]{};
};
static_assert(sizeof(OverlayState) == 160);

/// The form in which newer displays read it.
struct OverlayFlipRecord {
    uint32_t kind = 12;
    uint32_t count = 1;
    OverlayState state{};
    uint32_t reserved168 = 0;
};
static_assert(sizeof(OverlayFlipRecord) == 172);

// The records of the host's callbacks.

struct HostOverlayInfo {
    uint32_t allocation = 0;
    HostRect destination{};
    HostRect source{};
    uint32_t reserved36 = 0;
    const OverlayDescription* description = nullptr;
    uint64_t descriptionSize = sizeof(OverlayDescription);
};
static_assert(sizeof(HostOverlayInfo) == 56 && offsetof(HostOverlayInfo, description) == 40);

struct HostCreateOverlayRecord {
    uint32_t displaySource = 0;
    uint32_t reserved4 = 0;
    HostOverlayInfo info{};
    uint32_t overlay = 0;  ///< out
    uint32_t reserved68 = 0;
};
static_assert(sizeof(HostCreateOverlayRecord) == 72);

/// The host reads the same of an overlay that moves as of a new one.
struct HostUpdateOverlayRecord {
    uint32_t overlay = 0;
    uint32_t reserved4 = 0;
    HostOverlayInfo info{};
};
static_assert(sizeof(HostUpdateOverlayRecord) == 64);

struct HostFlipOverlayRecord {
    uint32_t overlay = 0;
    uint32_t allocation = 0;
    const OverlayDescription* description = nullptr;
    uint64_t descriptionSize = sizeof(OverlayDescription);
};
static_assert(sizeof(HostFlipOverlayRecord) == 24);

struct HostDestroyOverlayRecord {
    uint32_t overlay = 0;
};

// Escapes to the kernel-mode driver, which answers with 32 bytes.

/// What becomes of an overlay and of the underlay that mirrors it.
struct OverlayNotice {
    static constexpr uint32_t kCode = 0x06000A03;
    enum State : uint32_t { kOverlayCreated = 1, kUnderlayOn = 2, kUnderlayOff = 4 };

    uint32_t size = sizeof(OverlayNotice);
    uint32_t state = 0;
    uint32_t width = 0;  ///< of the underlay, as the others
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< in elements of 32 bits
    uint32_t reserved20[3]{};
};
static_assert(sizeof(OverlayNotice) == 32);

struct OverlayShowEscape {
    static constexpr uint32_t kCode = 0x06000D03;

    uint32_t size = sizeof(OverlayShowEscape);
    uint32_t displaySource = 0;
    uint32_t reserved8 = 0;
    HostRect destination{};
    HostRect source{};
    OverlayDescription description{};
    uint32_t reserved108[4]{};
};
static_assert(sizeof(OverlayShowEscape) == 124);

struct OverlayMoveEscape {
    static constexpr uint32_t kCode = 0x06000F03;

    uint32_t size = sizeof(OverlayMoveEscape);
    uint32_t flip = 0;
    HostRect destination{};
    uint32_t reserved24[4]{};
    OverlayDescription description{};
    uint32_t reserved104[5]{};
};
static_assert(sizeof(OverlayMoveEscape) == 124);

struct OverlayFlipEscape {
    static constexpr uint32_t kCode = 0x06001403;
    enum Flags : uint32_t {
        kAnswersBusy = 1 << 1,
        kIsHdr = 1 << 2,
        kHasMetadata = 1 << 3,
        kFormatChanged = 1 << 4
    };

    uint32_t size = sizeof(OverlayFlipEscape);
    uint32_t isHdr = 0;
    uint32_t colors = 0;  ///< 2 for HDR
    uint32_t flip = 0;
    uint32_t format = 0;
    uint32_t flags = 0;
    uint32_t metadata[5]{};
    uint32_t interlaced = 0;
    OverlayDescription description{};
    uint32_t reserved112[9]{};
};
static_assert(sizeof(OverlayFlipEscape) == 148);

struct OverlayFlipAnswer {
    /// Why the display can't take the picture yet.
    enum Busy : uint32_t { kFull = 1 << 0, kLocked = 1 << 1, kWaiting = 1 << 2 };

    uint32_t size = sizeof(OverlayFlipAnswer);
    uint32_t status = 0;
    uint32_t busy = 0;
    uint32_t value = 0;
    uint32_t reserved16[4]{};
};
static_assert(sizeof(OverlayFlipAnswer) == 32);

/// For `driver_escape::kOverlayAbilities`.
struct OverlayAbilitiesRecord {
    /// What the display finds behind a flip in the graphics stream: the plane's state, plain or in a record.
    enum Ability : uint32_t { kTakesStates = 1, kTakesRecords = 2 };

    uint32_t size = sizeof(OverlayAbilitiesRecord);
    uint32_t reserved4 = 0;  ///< 12 in the question
    uint32_t reserved8 = 0;
    uint32_t abilities = 0;  ///< `Ability`
    uint32_t reserved16[4]{};
};
static_assert(sizeof(OverlayAbilitiesRecord) == 32 && offsetof(OverlayAbilitiesRecord, abilities) == 12);

/// For `driver_escape::kFlipsDone`.
struct OverlayFlipsQuestion {
    uint32_t size = sizeof(OverlayFlipsQuestion);
    uint32_t isUnderlay = 0;
    uint32_t reserved8[6]{};
};
struct OverlayFlipsAnswer {
    uint32_t size = sizeof(OverlayFlipsAnswer);
    uint32_t flip = 0;  ///< the latest that is over
    uint32_t reserved8[6]{};
};
static_assert(sizeof(OverlayFlipsQuestion) == 32 && sizeof(OverlayFlipsAnswer) == 32);

}  // namespace mmd
