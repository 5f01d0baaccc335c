#pragma once

#include <cstdint>

/// What decode engines learn of a job's buffers, for the library and the simulated engine alike.
namespace programs::decode_buffers {

/// What a buffer is for, by the engine's numbers.
enum Use : uint32_t {
    Message = 0,
    References = 1,  ///< memory for reference pictures
    Target = 2,
    Feedback = 3,
    Probabilities = 4,
    Auxiliary = 5,
    Bitstream = 256,
    PictureParameters = 512,
    Macroblocks = 513,
    Residual = 514,
    Deblocking = 515,
    Matrices = 516,
    ScaledTarget = 517,
    WorkMemory = 518,
    EndOfJob = 1024,  ///< names no buffer
    ScalerCoefficients = 1025,
    External = 1027,
};

/// Where newer engines get the buffers in one table, it begins with a bit for each buffer that there is.
/// Their addresses follow in this order.
struct TablePlace {
    Use use{};
    uint32_t bit = 0;  ///< 0: always empty
};
inline constexpr TablePlace kTable[] = {{Message, 0x1},
                                        {References, 0x2},
                                        {Target, 0x8},
                                        {Auxiliary, 0x100000},
                                        {Bitstream, 0x4},
                                        {WorkMemory, 0x800},
                                        {Feedback, 0x10},
                                        {External, 0x80000},
                                        {Probabilities, 0x1000},
                                        {ScalerCoefficients, 0x8000},
                                        {Matrices, 0x200},
                                        {ScaledTarget, 0x400},
                                        {},
                                        {PictureParameters, 0x20},
                                        {Macroblocks, 0x40},
                                        {Residual, 0x80}};

}  // namespace programs::decode_buffers
