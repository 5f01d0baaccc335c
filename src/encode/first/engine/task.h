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

/// The engine knows two more, 5 and 10. What is in the memory that they name nobody can tell.
enum class TaskKind : uint32_t {
    Start = 1,
    End = 2,
    Settings = 3,
    Picture = 4,
    PictureParameters = 6,
    Flush = 7,
    Control = 8,
};

/// What became of a task, with what the engine wrote.
struct Output {
    enum Status : uint32_t {
        kDone = 1,
        kUnknown = 2,
        kNotExecuted = 3,
        kFirstClass = 4,
        kThirdClass = 5,
        kSecondClass = 6,
    };
    /// What the data are. The last one is a display's second output.
    enum Type : uint32_t {
        kPackets = 1,
        kOtherPackets = 2,
        kPacketsWithoutPictures = 3,
        kVideo = 4,
        kSecond = 5
    };

    /// What only the streams of displays have.
    struct Display {
        uint64_t word = 0;  ///< the engine's, for the application
        std::array<uint32_t, 10> statistics{};
        uint32_t statisticsFlags = 0;
    };

    uint32_t frameId = 0;
    uint32_t status = kUnknown;
    uint32_t type = kVideo;
    std::span<std::byte> data{};
    std::span<std::byte> secondRegion{};
    uint32_t pictureType = 0;  ///< 1 IDR, 2 I, 3 P, 4 B, 5 a display's others; 0: there is no picture
    uint32_t flags = 0;        ///< bits of the engine's
    std::optional<uint32_t> longTermMask{};
    uint16_t longTermIndex = 0;
    std::array<uint32_t, 2> statistics{};
    Display display{};
    std::span<const std::byte> feedback{};  ///< as the engine wrote it
};

/// A piece of work for the engine, with its parameters.
struct Task {
    void Reset() {
        blocks.Clear();
        input = {};
        reconstructed = {};
        direct = {};
        references.fill(0);
        slots.fill(kNone);
        output.reset();
    }

    TaskKind kind{};
    uint32_t frameId = 0;
    uint32_t instance = 0;
    TaskBlocks blocks;
    InputPicture input;
    Ref<VideoSurface> reconstructed;
    std::array<Ref<VideoSurface>, 2> direct;  ///< of a picture that is coded by itself
    std::array<uint32_t, 4> references{};     ///< frames that the picture needs
    std::array<uint32_t, 4> slots{};          ///< its own place among the references, and theirs
    std::optional<Output> output;
    std::vector<std::byte> joined, joinedSecond;  ///< output that began again at the start of its area
};

}  // namespace mmd::first
