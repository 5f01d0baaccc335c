// A Direct3D 11 host that loads the library, and on it an application that decodes a photo and shows it in a
// window. Call: direct3d11 LIBRARY PHOTO

#include "direct3d11.h"

#include <algorithm>
#include <cstdio>
#include <dlfcn.h>
#include <stdexcept>

#include "mmd/decoder_names.h"
#include "mmd/mjpeg_records.h"
#include "simulator/host/outside_host.h"

namespace {

using namespace mmd;

constexpr uint32_t kWidth = 320, kHeight = 200;  // of the window

/// Returns a buffer of the application with `size` bytes of `data`, which hold the part `type` of a
/// compressed picture. In the record, Direct3D 11 counts these types from 1.
DxxCompressedBuffer Fill(sim::OutsideDx11Host& host, HostDecodeBuffer type, const void* data, size_t size) {
    const auto bytes = static_cast<uint32_t>(size);
    const Ticket* const buffer =
        host.CreateSurface(bytes, 1, static_cast<uint32_t>(type), HostCreateArguments::kCompressedBuffer);
    std::copy_n(static_cast<const std::byte*>(data), size, host.Row(buffer, 0, 0).begin());
    constexpr auto kFirst = static_cast<uint32_t>(HostDecodeBuffer::Parameters);
    return {.resource = buffer, .type = static_cast<uint32_t>(type) - kFirst + 1, .dataSize = bytes};
}

/// Decodes the photo into a new NV12 surface, with the calls that a player makes for each picture.
const Ticket* Decode(sim::OutsideDx11Host& host, const DxxFunctionTable& table, const Photo& photo) {
    constexpr uint32_t kDxgiNv12 = 103;
    DxxDecoderArguments arguments{.description = {profile::kMotionJpeg, photo.width, photo.height, kDxgiNv12},
                                  .config = {}};
    table.GetDecoderConfig(table.device, &arguments.description, 0, &arguments.config);
    Ticket decoder{}, view{};  // the library writes its names for the new objects here
    Check(table.CreateDecoder(table.device, &arguments, &decoder), "CreateDecoder");
    const uint32_t width = photo.width + photo.width % 2u, height = photo.height + photo.height % 2u;
    const Ticket* const picture =
        host.CreateSurface(width, height, kNv12, HostCreateArguments::kDecodeTarget);
    const DxxOutputViewArguments target{.resource = picture, .profile = profile::kMotionJpeg};
    Check(table.CreateOutputView(table.device, &target, &view), "CreateOutputView");

    const HostMjpegParameters parameters{.widthMinus1 = static_cast<uint16_t>(photo.width - 1),
                                         .heightMinus1 = static_cast<uint16_t>(photo.height - 1)};
    const DxxCompressedBuffer buffers[] = {
        Fill(host, HostDecodeBuffer::Parameters, &parameters, sizeof parameters),
        Fill(host, HostDecodeBuffer::Bitstream, photo.data.data(), photo.data.size())};
    const DxxFrameArguments frame{.outputView = &view};
    Check(table.DecoderBeginFrame(table.device, &decoder, &frame), "DecoderBeginFrame");
    Check(table.SubmitDecoderBuffers(table.device, &decoder, 2, buffers), "SubmitDecoderBuffers");
    Check(table.DecoderEndFrame(table.device, &decoder), "DecoderEndFrame");
    table.DestroyOutputView(table.device, &view);
    table.DestroyDecoder(table.device, &decoder);
    return picture;
}

/// Scales `picture` to the size of a new RGB surface, the window, with a video processor.
const Ticket* Show(sim::OutsideDx11Host& host, const DxxFunctionTable& table, const Ticket* picture,
                   const Photo& photo) {
    const Ticket* const window = host.CreateSurface(kWidth, kHeight, kXrgb8888);
    const DxxProcessorContent content{.inputWidth = photo.width,
                                      .inputHeight = photo.height,
                                      .outputWidth = kWidth,
                                      .outputHeight = kHeight};
    Ticket enumerator{}, processor{}, input{}, output{};
    Check(table.CreateEnumerator(table.device, &content, &enumerator), "CreateEnumerator");
    const DxxProcessorArguments arguments{.enumerator = &enumerator};
    Check(table.CreateProcessor(table.device, &arguments, &processor, 1), "CreateProcessor");
    const DxxInputViewArguments from{.resource = picture, .enumerator = &enumerator, .count = 1};
    Check(table.CreateInputView(table.device, &from, &input, 2), "CreateInputView");
    const DxxProcessorOutputViewArguments to{.resource = window, .enumerator = &enumerator, .count = 1};
    Check(table.CreateProcessorOutputView(table.device, &to, &output, 3), "CreateProcessorOutputView");

    constexpr uint32_t kPhotoColors = 5;  // DXGI_COLOR_SPACE: full-range YCbCr, BT.601 matrix
    table.SetColorSpace(table.device, &processor, 0, kPhotoColors);
    const HostRect shown{0, 0, photo.width, photo.height};  // the surface may have a column or a row more
    table.SetSourceRect(table.device, &processor, 0, 1, &shown);
    const DxxProcessorStream stream{.isEnabled = 1, .input = &input};
    Check(table.BlitProcessor(table.device, &processor, &output, 0, 1, &stream), "BlitProcessor");
    table.DestroyProcessorOutputView(table.device, &output);
    table.DestroyInputView(table.device, &input);
    table.DestroyProcessor(table.device, &processor);
    table.DestroyEnumerator(table.device, &enumerator);
    return window;
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 3) throw std::runtime_error("direct3d11 LIBRARY PHOTO");
    void* const library = Load(arguments[1]);
    sim::OutsideDx11Host host;
    const DxxFunctionTable* const table = &OpenDevice(host, library);

    const Photo photo(arguments[2]);
    const Ticket* const window = Show(host, *table, Decode(host, *table, photo), photo);
    const auto pixel = host.Row(window, 0, kHeight / 2).subspan(4 * kWidth / 2, 3);
    std::printf("Direct3D 11: the same photo has the colour %02x%02x%02x there\n", unsigned(pixel[2]),
                unsigned(pixel[1]), unsigned(pixel[0]));

    host.CloseDevice();
    dlclose(library);
    const std::vector<std::string> problems = host.Problems();
    for (const std::string& problem : problems) std::printf("%s\n", problem.c_str());
    return problems.empty() ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
