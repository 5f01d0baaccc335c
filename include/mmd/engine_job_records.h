#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// Interfaces for jobs of single engines: an application opens a job, runs it as often as it wants, and closes
// it. encoder_records.h says how commands are sent.

namespace mmd {

// `EncoderInterface::Simple` has the decode engine encode pictures of one size. Applications learn when a
// picture is done; where its data go is agreed between them and the engine. `EncoderInterface::Registers`
// (Direct3D 11 only) runs an engine that is programmed register by register. Both have the same first four
// commands.

/// Commands of `Simple` and `Registers`. "data" is `JobCommandRecord::data`.
enum class JobCommand : uint32_t {
    ExchangeVersions = 100,  ///< data: the application's version, 0x10000
    Open = 101,              ///< data: out: handle of the job
    Close = 102,             ///< data: handle of the job
    GetLimits = 103,         ///< data: address that a `JobLimits` is written to
    // Of `Simple`.
    InitializeEncoder = 104,  ///< `SimpleEncoderCommand`
    /// `SimpleEncoderCommand`, with three NV12 surfaces: the picture, one of the same size that the engine
    /// writes, and the reference picture.
    EncodePicture = 105,
    QueryPicture = 106,  ///< data: number of a picture; `Busy` until it is encoded
    // Of `Registers`.
    RunProgram = 104,  ///< `RegisterJobCommand`, with 11 surfaces; returns when the engine is done
    DoNothing = 105,
};

/// The outcome of such a command.
enum class JobStatus : uint32_t {
    Ok = 0,
    Failed = 0x80000001,
    InvalidArgument = 0x80000003,
    Busy = 0x80000005,
    OutOfMemory = 0x80000009,
    WrongVersion = 0x8000000A,
};

/// A command of `Simple` or `Registers`.
struct JobCommandRecord {
    JobCommand number{};
    uint32_t reserved4 = 0;
    uint64_t job = 0;    ///< handle of the job; of `Open` and `Close` it is in `data`
    JobStatus status{};  ///< out
    uint32_t reserved20 = 0;
    uint64_t data = 0;
};
static_assert(sizeof(JobCommandRecord) == 32 && offsetof(JobCommandRecord, data) == 24);

/// The largest pictures, and how many a second, that `Simple` encodes.
struct JobLimits {
    uint32_t reserved = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t picturesPerSecond = 0;
};

/// `InitializeEncoder` and `EncodePicture`.
struct SimpleEncoderCommand {
    JobCommandRecord command;
    uint32_t width = 0;  ///< of the pictures, up to 1920 x 1080
    uint32_t height = 0;
    std::array<uint64_t, 8> reserved40{};
    uint64_t* picture = nullptr;  ///< gets the picture's number, for `QueryPicture`
};
static_assert(sizeof(SimpleEncoderCommand) == 112 && offsetof(SimpleEncoderCommand, picture) == 104);

/// `RunProgram`.
struct RegisterJobCommand {
    uint32_t number = static_cast<uint32_t>(JobCommand::RunProgram);
    uint32_t reserved4 = 0;
    uint64_t job = 0;
    JobStatus status{};  ///< out
    uint32_t reserved20 = 0;
    std::array<uint32_t, 18> numbers{};  ///< values for the engine's registers
};
static_assert(sizeof(RegisterJobCommand) == 96 && offsetof(RegisterJobCommand, numbers) == 24);

// `EncoderInterface::Messages` (Direct3D 11 only) runs an engine that takes messages. The outcome of its
// commands is a `ClientStatus`.

/// Commands of `Messages`. "in" is `MessageJobCommandRecord::input`, "out" is `output`.
enum class MessageJobCommand : uint32_t {
    /// In: address of the application's version, 0x10000; out: address for the library's.
    ExchangeVersions = 1,
    SendValues = 2,  ///< in: address of a `MessageJobValues`, which goes to the kernel-mode driver
    /// In: address of a 64-bit question for the driver; out: address of a pointer to the answer.
    AskForValue = 3,
    Open = 4,   ///< in: gets the handle of the job
    Close = 5,  ///< in: handle of the job
    Run = 6,    ///< in: number of `MessageJobPart`s; out: their address; `job` is set
};

/// A command of `Messages`.
struct MessageJobCommandRecord {
    MessageJobCommand number{};
    uint32_t reserved4 = 0;
    uint64_t job = 0;       ///< handle of the job; only for `Run`
    ClientStatus status{};  ///< out
    uint32_t reserved20 = 0;
    uint64_t input = 0;
    void* output = nullptr;
};
static_assert(sizeof(MessageJobCommandRecord) == 40 && offsetof(MessageJobCommandRecord, input) == 24);

/// Three values for the kernel-mode driver, whose meaning only it and the application know.
struct MessageJobValues {
    uint64_t first = 0;
    const uint32_t* second = nullptr;
    uint32_t third = 0;
};

/// A part of what a run needs: numbers once, and each of the three surfaces. The surfaces come with the
/// command, in the order of their parts.
struct MessageJobPart {
    enum Kind : uint32_t { kNumbers = 1, kFirstSurface = 2, kSecondSurface = 3, kThirdSurface = 4 };
    struct Numbers {
        uint32_t reserved = 0;
        std::array<uint32_t, 3> numbers{};
    };

    uint32_t kind = kNumbers;
    uint32_t reserved4 = 0;
    const Numbers* numbers = nullptr;  ///< only of `kNumbers`
};
static_assert(sizeof(MessageJobPart) == 16);

}  // namespace mmd
