#pragma once

#include <cstdint>

/// How decode engines are told the buffers of a job, which decodes a picture or a part of it.
namespace programs::decode_buffers {

/// What a buffer is for, with the engine's numbers.
enum Use : uint32_t {
    Message = 0,     ///< parameters of the picture, in a form for each codec
    References = 1,  ///< memory for reference pictures
    Target = 2,
    Feedback = 3,       ///< the engine's report
    Probabilities = 4,  ///< of an arithmetic coder
    Auxiliary = 5,
    Bitstream = 256,
    PictureParameters = 512,  ///< as the next three, if the application has parsed the bitstream
    Macroblocks = 513,
    Residual = 514,
    Deblocking = 515,
    Matrices = 516,      ///< scaling lists
    ScaledTarget = 517,  ///< gets a smaller copy of the picture
    WorkMemory = 518,
    EndOfJob = 1024,  ///< ends the list of buffers; has no address
    ScalerCoefficients = 1025,
    External = 1027,
};

/// Newer engines get all buffers in one table. It begins with a value that has a bit for each buffer which
/// the job has; addresses follow in the order of `kTable`.
struct TablePlace {
    Use use{};
    uint32_t bit = 0;  ///< 0: no buffer has this place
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
