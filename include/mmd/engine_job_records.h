#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/encoder_records.h"

// Interfaces for jobs of single engines: an application opens a job, runs it as often as it wants and closes
// it.

namespace mmd {

// `EncoderInterface::Simple` has the decode engine code pictures in one size. Applications hear when one is
// done; where its data go is between them and the engine. `Registers` (Direct3D 11 only) runs an engine that
// is programmed register by register. Both have the same first commands.

enum class JobCommand : uint32_t {
    ExchangeVersions = 100,  ///< data: the version, 0x10000
    Open = 101,              ///< data: receives the job
    Close = 102,             ///< data: the job
    GetLimits = 103,         ///< data: address for `JobLimits`
    // Of `Simple`.
    InitializeEncoder = 104,  ///< `SimpleEncoderCommand`
    /// The same, with three NV12 surfaces: the picture, one as large for the engine to write, and one that it
    /// compares with.
    EncodePicture = 105,
    QueryPicture = 106,  ///< data: the picture's number; `Busy` until it is coded
    // Of `Registers`.
    RunProgram = 104,  ///< `RegisterJobCommand`, with 11 surfaces; done when it returns
    DoNothing = 105,
};

enum class JobStatus : uint32_t {
    Ok = 0,
    Failed = 0x80000001,
    InvalidArgument = 0x80000003,
    Busy = 0x80000005,
    OutOfMemory = 0x80000009,
    WrongVersion = 0x8000000A,
};

struct JobCommandRecord {
    JobCommand number{};
    uint32_t reserved4 = 0;
    uint64_t job = 0;
    JobStatus status{};  ///< out
    uint32_t reserved20 = 0;
    uint64_t data = 0;
};
static_assert(sizeof(JobCommandRecord) == 32 && offsetof(JobCommandRecord, data) == 24);

struct JobLimits {
    uint32_t reserved = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t picturesPerSecond = 0;
};

struct SimpleEncoderCommand {
    JobCommandRecord command;
    uint32_t width = 0;  ///< up to 1920 x 1080
    uint32_t height = 0;
    std::array<uint64_t, 8> reserved40{};
    uint64_t* picture = nullptr;  ///< gets its number
};
static_assert(sizeof(SimpleEncoderCommand) == 112 && offsetof(SimpleEncoderCommand, picture) == 104);

struct RegisterJobCommand {
    uint32_t number = static_cast<uint32_t>(JobCommand::RunProgram);
    uint32_t reserved4 = 0;
    uint64_t job = 0;
    JobStatus status{};  ///< out
    uint32_t reserved20 = 0;
    std::array<uint32_t, 18> numbers{};
};
static_assert(sizeof(RegisterJobCommand) == 96 && offsetof(RegisterJobCommand, numbers) == 24);

// `EncoderInterface::Messages` (Direct3D 11 only) runs an engine that takes messages. Its commands answer
// with a `ClientStatus`.

enum class MessageJobCommand : uint32_t {
    ExchangeVersions = 1,  ///< in: address of the version, 0x10000; out: address for the library's
    SendValues = 2,        ///< in: `MessageJobValues`, for the kernel-mode driver
    AskForValue = 3,       ///< in: address of a question of 64 bits; out: address of the answer's address
    Open = 4,              ///< in: receives the job
    Close = 5,             ///< in: the job
    Run = 6,               ///< in: the number of parts; out: their address
};

struct MessageJobCommandRecord {
    MessageJobCommand number{};
    uint32_t reserved4 = 0;
    uint64_t job = 0;       ///< of `Run`
    ClientStatus status{};  ///< out
    uint32_t reserved20 = 0;
    uint64_t input = 0;
    void* output = nullptr;
};
static_assert(sizeof(MessageJobCommandRecord) == 40 && offsetof(MessageJobCommandRecord, input) == 24);

struct MessageJobValues {
    uint64_t first = 0;
    const uint32_t* second = nullptr;
    uint32_t third = 0;
};

/// What a run comes with: numbers once, and each of the surfaces, which lie in the order of their parts.
struct MessageJobPart {
    enum Kind : uint32_t { kNumbers = 1, kFirstSurface = 2, kSecondSurface = 3, kThirdSurface = 4 };
    struct Numbers {
        uint32_t reserved = 0;
        std::array<uint32_t, 3> numbers{};
    };

    uint32_t kind = kNumbers;
    uint32_t reserved4 = 0;
    const Numbers* numbers = nullptr;
};
static_assert(sizeof(MessageJobPart) == 16);

}  // namespace mmd
