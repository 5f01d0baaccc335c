#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/host_records.h"

// Video on an overlay: a plane of the display that lies above the desktop. First the records of the entries
// that a Direct3D 9 host calls for applications, then those of its overlay callbacks (`MmdllHostRecord`),
// then the escapes that tell the kernel-mode driver about planes which the host doesn't show. Reserved fields
// are 0. `displaySource` is the number of a display.

namespace mmd {

/// A range of colours that are transparent.
struct HostColorKey {
    uint32_t low = 0;
    uint32_t high = 0;
};

/// The surface that an application shows, and where.
struct HostOverlayPicture {
    enum Flags : uint32_t {
        /// The overlay is visible where the desktop has `destinationKey`; set by either bit.
        kDestinationKey = 0x3,
        kSourceKey = 0xC  ///< pixels of the surface with `sourceKey` are transparent; set by either bit
    };

    HostHandle resource = 0;
    uint32_t subresource = 0;
    HostRect destination{};  ///< on the desktop
    HostRect source{};       ///< part of the surface
    HostColorKey destinationKey{};
    HostColorKey sourceKey{};
    uint32_t flags = 0;
};
static_assert(sizeof(HostOverlayPicture) == 64 && offsetof(HostOverlayPicture, flags) == 60);

/// Argument of `DeviceEntry::CreateOverlay`. A device has one overlay at a time, that of composed frames
/// included. Until it is destroyed, requests for another one fail, and so does creating surfaces for overlays
/// in another format.
struct HostCreateOverlayRequest {
    uint32_t displaySource = 0;
    HostOverlayPicture picture{};
    Ticket overlay = Ticket::None;  ///< out
};
static_assert(sizeof(HostCreateOverlayRequest) == 80 && offsetof(HostCreateOverlayRequest, overlay) == 72);

/// Argument of `DeviceEntry::UpdateOverlay`: shows another surface, and at another place.
struct HostUpdateOverlayRequest {
    Ticket overlay = Ticket::None;
    HostOverlayPicture picture{};
};
static_assert(sizeof(HostUpdateOverlayRequest) == 72);

/// Argument of `DeviceEntry::FlipOverlay`: shows another surface at the same place.
struct HostFlipOverlayRequest {
    enum Flags : uint32_t {
        kEvenField = 1,  ///< only the upper field (even lines) is due; 0: the whole frame
        kOddField = 2    ///< only the lower field is due
    };

    Ticket overlay = Ticket::None;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t flags = 0;
};
static_assert(sizeof(HostFlipOverlayRequest) == 24);

/// Argument of `DeviceEntry::DestroyOverlay`. If the display refuses to hide the overlay, the entry fails,
/// and the host may call it again.
struct HostDestroyOverlayRequest {
    Ticket overlay = Ticket::None;
};

/// Argument of `DeviceEntry::GetOverlayColorControls` and `SetOverlayColorControls`: colour controls of the
/// display, which needn't show an overlay. Both entries always return `kInvalidArgument`, also if they have
/// succeeded.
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
    int32_t brightness = 0;   ///< 0 to 10,000; 750 changes nothing
    int32_t contrast = 0;     ///< 0 to 20,000; 10,000 changes nothing
    int32_t hue = 0;          ///< -180 to 180 degrees
    int32_t saturation = 0;   ///< 0 to 20,000; 10,000 changes nothing
    int32_t sharpness = 0;    ///< ignored
    int32_t gamma = 0;        ///< 1 to 500; 1 changes nothing
    int32_t colorEnable = 0;  ///< ignored
    uint32_t flags = 0;       ///< controls that the display has, or that are to change
};
static_assert(sizeof(HostOverlayColors) == 48 && offsetof(HostOverlayColors, flags) == 44);

/// The picture on a display's plane: its colour keys, and how it lies in memory.
struct OverlayDescription {
    enum Flags : uint32_t {
        kShownByHost = 1 << 5,   ///< the host shows the plane, through its callbacks
        kShownByDriver = 1 << 9  ///< the kernel-mode driver shows the plane, through escapes
    };

    uint32_t size = sizeof(OverlayDescription);
    uint32_t sourceKeyOn = 0;  ///< 1: pixels in the range of the next two are transparent
    uint32_t sourceKeyHigh = 0;
    uint32_t sourceKeyLow = 0;
    /// 1: the plane is visible where the desktop has colours in the range of the next two.
    uint32_t destinationKeyOn = 0;
    uint32_t destinationKeyHigh = 0;
    uint32_t destinationKeyLow = 0;
    uint32_t format = 0;  ///< FOURCC, or the display's own number
    uint32_t width = 0;   ///< pixels
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< in elements of 32 bits
    uint32_t flags = 0;
    uint32_t layout = 0;  ///< memory layout, as the GPU's registers have it
    uint32_t reserved52[3]{};
};
static_assert(sizeof(OverlayDescription) == 64);

/// All that is known of a plane. Displays with `OverlayAbilitiesRecord` abilities read it in the graphics
/// command stream, where it follows a flip as data that the GPU skips.
struct OverlayState {
    enum Changes : uint32_t { kSourceKey = 0x1, kDestinationKey = 0x2, kPicture = 0x1C, kDestination = 0x20 };

    uint32_t size = sizeof(OverlayState);
    uint32_t changes = 0;  ///< `Changes`: what is new since the last flip
    uint32_t displaySource = 0;
    uint32_t flip = 0;  ///< number of the flip, counted from 1
    uint32_t reserved16 = 0;
    uint32_t sourceKeyOn = 0;  ///< this and the next eleven fields are those of `OverlayDescription`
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
    HostRect destination{};  ///< on the desktop
    uint32_t reserved84[19]{};
};
static_assert(sizeof(OverlayState) == 160);

/// The form in which displays with `kTakesRecords` read the state.
struct OverlayFlipRecord {
    uint32_t kind = 12;
    uint32_t count = 1;
    OverlayState state{};
    uint32_t reserved168 = 0;
};
static_assert(sizeof(OverlayFlipRecord) == 172);

// Records of the host's overlay callbacks. `overlay` is the host's number for an overlay, `allocation` the
// number of a surface's memory (`HostSurfaceQuery::AllocationNumber`).

/// What an overlay shows, and where.
struct HostOverlayInfo {
    uint32_t allocation = 0;
    HostRect destination{};
    HostRect source{};  ///< the same as `destination`: surfaces of the plane are as large as the desktop
    uint32_t reserved36 = 0;
    const OverlayDescription* description = nullptr;
    uint64_t descriptionSize = sizeof(OverlayDescription);
};
static_assert(sizeof(HostOverlayInfo) == 56 && offsetof(HostOverlayInfo, description) == 40);

/// Argument of `HostCreateOverlay`.
struct HostCreateOverlayRecord {
    uint32_t displaySource = 0;
    uint32_t reserved4 = 0;
    HostOverlayInfo info{};
    uint32_t overlay = 0;  ///< out
    uint32_t reserved68 = 0;
};
static_assert(sizeof(HostCreateOverlayRecord) == 72);

/// Argument of `HostUpdateOverlay`, for an overlay that moves.
struct HostUpdateOverlayRecord {
    uint32_t overlay = 0;
    uint32_t reserved4 = 0;
    HostOverlayInfo info{};
};
static_assert(sizeof(HostUpdateOverlayRecord) == 64);

/// Argument of `HostFlipOverlay`: the overlay shows another surface.
struct HostFlipOverlayRecord {
    uint32_t overlay = 0;
    uint32_t allocation = 0;
    const OverlayDescription* description = nullptr;
    uint64_t descriptionSize = sizeof(OverlayDescription);
};
static_assert(sizeof(HostFlipOverlayRecord) == 24);

/// Argument of `HostDestroyOverlay`.
struct HostDestroyOverlayRecord {
    uint32_t overlay = 0;
};

// Escapes to the kernel-mode driver, which answers with 32 bytes. `kCode` is the code of the escape.

/// Reports that an overlay begins, or that the underlay is switched on or off: a plane below the desktop that
/// shows the overlay's video once more.
struct OverlayNotice {
    static constexpr uint32_t kCode = 0x06000A03;
    enum State : uint32_t { kOverlayCreated = 1, kUnderlayOn = 2, kUnderlayOff = 4 };

    uint32_t size = sizeof(OverlayNotice);
    uint32_t state = 0;
    uint32_t width = 0;  ///< of the underlay, in pixels
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< in elements of 32 bits
    uint32_t reserved20[3]{};
};
static_assert(sizeof(OverlayNotice) == 32);

/// Shows a plane.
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

/// Moves a plane.
struct OverlayMoveEscape {
    static constexpr uint32_t kCode = 0x06000F03;

    uint32_t size = sizeof(OverlayMoveEscape);
    uint32_t flip = 0;  ///< number of the flip that it shows
    HostRect destination{};
    uint32_t reserved24[4]{};
    OverlayDescription description{};
    uint32_t reserved104[5]{};
};
static_assert(sizeof(OverlayMoveEscape) == 124);

/// The plane shows its next surface, as soon as the GPU has finished it.
struct OverlayFlipEscape {
    static constexpr uint32_t kCode = 0x06001403;
    enum Flags : uint32_t {
        kAnswersBusy = 1 << 1,  ///< the driver may return `OverlayFlipAnswer::busy` instead of waiting
        kIsHdr = 1 << 2,
        kHasMetadata = 1 << 3,   ///< `metadata` is valid
        kFormatChanged = 1 << 4  ///< `isHdr`, `colors` or `format` differ from the last flip's
    };

    uint32_t size = sizeof(OverlayFlipEscape);
    uint32_t isHdr = 0;
    uint32_t colors = 0;  ///< colour space: 0 SDR, 2 HDR
    uint32_t flip = 0;    ///< number of the flip
    uint32_t format = 0;
    uint32_t flags = 0;
    uint32_t metadata[5]{};   ///< HDR metadata, as the application gave it (`CompositionOutput::lightData`)
    uint32_t interlaced = 0;  ///< 1: the picture is shown as two fields
    OverlayDescription description{};
    uint32_t reserved112[9]{};
};
static_assert(sizeof(OverlayFlipEscape) == 148);

/// The driver's answer to all escapes for planes.
struct OverlayFlipAnswer {
    /// Why the display can't take the picture yet.
    enum Busy : uint32_t {
        kFull = 1 << 0,    ///< earlier flips are still pending
        kLocked = 1 << 1,  ///< the plane is locked at this moment
        kWaiting = 1 << 2  ///< the GPU hasn't finished the picture
    };

    uint32_t size = sizeof(OverlayFlipAnswer);
    uint32_t status = 0;  ///< 0: success
    uint32_t busy = 0;
    uint32_t value = 0;  ///< passed on to applications that ask for it (`CompositionPresentation::flip`)
    uint32_t reserved16[4]{};
};
static_assert(sizeof(OverlayFlipAnswer) == 32);

/// Question and answer of `driver_escape::kOverlayAbilities`: in which form the display reads the plane's
/// state after a flip in the graphics command stream. Without either ability, flips are reported by escapes
/// and callbacks.
struct OverlayAbilitiesRecord {
    /// What the display finds after a flip in the graphics stream: the plane's state, plain or in a record.
    enum Ability : uint32_t {
        kTakesStates = 1,  ///< an `OverlayState`
        kTakesRecords = 2  ///< an `OverlayFlipRecord`
    };

    uint32_t size = sizeof(OverlayAbilitiesRecord);
    uint32_t reserved4 = 0;  ///< 12 in the question
    uint32_t reserved8 = 0;
    uint32_t abilities = 0;  ///< out: `Ability`
    uint32_t reserved16[4]{};
};
static_assert(sizeof(OverlayAbilitiesRecord) == 32 && offsetof(OverlayAbilitiesRecord, abilities) == 12);

/// Asks with `driver_escape::kFlipsDone` which flips of a plane the display has done.
struct OverlayFlipsQuestion {
    uint32_t size = sizeof(OverlayFlipsQuestion);
    uint32_t isUnderlay = 0;  ///< 0: the overlay; 1: the underlay
    uint32_t reserved8[6]{};
};
struct OverlayFlipsAnswer {
    uint32_t size = sizeof(OverlayFlipsAnswer);
    uint32_t flip = 0;  ///< number of the latest one
    uint32_t reserved8[6]{};
};
static_assert(sizeof(OverlayFlipsQuestion) == 32 && sizeof(OverlayFlipsAnswer) == 32);

}  // namespace mmd
