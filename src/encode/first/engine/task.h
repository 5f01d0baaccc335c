#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "encode/first/engine/input_picture.h"
#include "encode/first/pictures/picture_record.h"
#include "encode/first/settings/task_blocks.h"

namespace mmd::first {

/// Kinds of tasks, as the engine numbers them. 5 and 10 exist, too, but aren't used.
enum class TaskKind : uint32_t {
    Start = 1,  ///< of a session
    End = 2,
    Settings = 3,
    Picture = 4,
    PictureParameters = 6,  ///< captures what a display shows
    Flush = 7,              ///< makes an engine that has stopped execute tasks again
    Control = 8,            ///< a command of a display's application, passed on
};

/// An encoded picture, or why there is none.
struct Output {
    enum Status : uint32_t {
        kDone = 1,
        kUnknown = 2,      ///< lost: there is no data
        kNotExecuted = 3,  ///< the engine has stopped before it; it is submitted again
        // Done, too, in one of three classes. After the third, the engine needs protected memory.
        kFirstClass = 4,
        kThirdClass = 5,
        kSecondClass = 6,
    };
    /// What `data` contains. Only displays have others than `kVideo`.
    enum Type : uint32_t {
        kPackets = 1,  ///< transport packets with video and sound
        kVideoPackets = 2,
        kSoundPackets = 3,
        kVideo = 4,  ///< H.264 without packets
        kSound = 5   ///< sound without packets
    };

    /// Further values for pictures of displays, passed on from the engine.
    struct Display {
        uint64_t word = 0;
        std::array<uint32_t, 10> statistics{};
        uint32_t statisticsFlags = 0;
    };

    uint32_t frameId = 0;  ///< as in `PictureRequest`
    uint32_t status = kUnknown;
    uint32_t type = kVideo;
    std::span<std::byte> data{};
    std::span<std::byte> secondRegion{};  ///< further data that the engine has written for the picture
    uint32_t pictureType = 0;  ///< 1 IDR, 2 I, 3 P, 4 B, 5 a display's others; 0: there is no picture
    uint32_t flags = 0;        ///< the engine's, passed on
    std::optional<uint32_t> longTermMask{};  ///< long-term references that the picture refers to, as bits
    uint16_t longTermIndex = 0;              ///< under which it became one itself
    std::array<uint32_t, 2> statistics{};    ///< the engine's, passed on
    Display display{};
    std::span<const std::byte> feedback{};  ///< the engine's whole report, for tools
};

/// A piece of work for the engine: its packets' parameters, and the surfaces that they refer to.
struct Task {
    /// Releases all surfaces, for the next use.
    void Reset() {
        blocks.Clear();
        input = {};
        reconstructed = {};
        direct = {};
        references.fill(0);
        pFromList1 = 0;
        slots.fill(kNone);
        output.reset();
    }

    TaskKind kind{};
    uint32_t frameId = 0;
    uint32_t instance = 0;  ///< engine instance that executes it
    TaskBlocks blocks;
    InputPicture input;
    Ref<VideoSurface> reconstructed;  ///< gets the picture as decoders see it; null if not wanted
    /// The two references of a picture that is coded on its own (`PictureRequest::direct`); else null.
    std::array<Ref<VideoSurface>, 2> direct;
    // To find out whether two pictures can be encoded at the same time, and what to tell the engine then.
    std::array<uint32_t, 3> references{};  ///< frame ids
    uint32_t pFromList1 = 0;  ///< frame id of the reference from list 1 if that is a P picture; else 0
    std::array<uint32_t, 4> slots{};  ///< slots of the picture and its references in the reference buffer
    std::optional<Output> output;     ///< once it is known
    /// Copies of `data` and `secondRegion` where these wrap around the end of the output area.
    std::vector<std::byte> joined, joinedSecond;
};

}  // namespace mmd::first
