// A Direct3D 9 host that loads the library, and on it an application that decodes a photo, shows it in a
// window and encodes it as a video. Call: direct3d9 LIBRARY PHOTO VIDEO

#include <algorithm>
#include <cstdio>
#include <dlfcn.h>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "mmd/caps_records.h"
#include "mmd/decoder_names.h"
#include "mmd/event_records.h"
#include "mmd/extension_records.h"
#include "mmd/h264_encoder_records.h"
#include "mmd/h264_encoder_settings.h"
#include "mmd/mjpeg_records.h"
#include "photo.h"
#include "simulator/host/outside_host.h"

namespace {

using namespace mmd;

struct Picture {
    HostHandle surface = 0;
    int32_t width = 0, height = 0;
};

/// Reports to `device` what the library can't find out itself: the displays, the user's choices and the power
/// supply. A host does this for each new device, and again whenever one of them changes.
void Tell(const MmdllEntryTable& entries, GpuDevice* device) {
    const HostDisplaysEvent displays{.count = 1,
                                     .displays = {{{.refreshRate = 60, .width = 1920, .height = 1080}}}};
    entries.PostEvent(device, HostEvent::Displays, &displays);
    // Size 0: this host has no video settings of its own. Those of the control panel are kept by the
    // kernel-mode driver, which the library asks.
    const HostVideoSettings choices{.size = 0};
    entries.PostEvent(device, HostEvent::VideoSettings, &choices);
    const HostPowerEvent power{.told = HostPowerEvent::kSaving};  // `saving` is 0: don't save power
    entries.PostEvent(device, HostEvent::Power, &power);
}

/// Returns a buffer of the application with `size` bytes of `data`. `type` says which part of a compressed
/// picture they are; the library learns it from the surface's format.
HostCompressedBuffer Fill(sim::OutsideHost& host, HostDecodeBuffer type, const void* data, uint32_t size) {
    const HostHandle buffer =
        host.CreateSurface(size, 1, static_cast<uint32_t>(type), HostCreateArguments::kCompressedBuffer);
    const auto* const bytes = static_cast<const std::byte*>(data);
    std::copy(bytes, bytes + size, host.Row(buffer, 0, 0).begin());
    return {.resource = buffer, .dataSize = size};
}

/// Decodes the photo into a new NV12 surface, with the calls that a player makes for each picture.
Picture Decode(sim::OutsideHost& host, const Photo& photo) {
    const uint32_t width = photo.width, height = photo.height;
    Picture picture{.width = photo.width, .height = photo.height};
    const HostDecodeConfig config{.bitstreamRaw = 1};
    HostDecodeDeviceRequest request{.profile = &profile::kMotionJpeg,
                                    .width = width,
                                    .height = height,
                                    .format = kNv12,
                                    .config = &config};
    Check(host.Call(DeviceEntry::CreateDecodeDevice, &request), "CreateDecodeDevice");
    picture.surface = host.CreateSurface(width, height, kNv12, HostCreateArguments::kDecodeTarget);
    HostDecodeTarget target{.decoder = request.decoder, .resource = picture.surface};
    Check(host.Call(DeviceEntry::SetDecodeRenderTarget, &target), "SetDecodeRenderTarget");

    const HostMjpegParameters parameters{.widthMinus1 = static_cast<uint16_t>(width - 1),
                                         .heightMinus1 = static_cast<uint16_t>(height - 1)};
    const HostCompressedBuffer buffers[] = {
        Fill(host, HostDecodeBuffer::Parameters, &parameters, sizeof parameters),
        Fill(host, HostDecodeBuffer::Bitstream, photo.data.data(), static_cast<uint32_t>(photo.data.size()))};
    HostDecodeFrame frame{.decoder = request.decoder};
    HostDecodeBuffers parts{.decoder = request.decoder, .count = 2, .buffers = buffers};
    Check(host.Call(DeviceEntry::DecodeBeginFrame, &frame), "DecodeBeginFrame");
    Check(host.Call(DeviceEntry::DecodeExecute, &parts), "DecodeExecute");
    Check(host.Call(DeviceEntry::DecodeEndFrame, &frame), "DecodeEndFrame");
    host.Call(DeviceEntry::DestroyDecodeDevice, reinterpret_cast<void*>(request.decoder));
    return picture;
}

/// Scales `picture` to the size of a new RGB surface, the window, with a video processor.
Picture Show(sim::OutsideHost& host, const Picture& picture) {
    const Picture window{host.CreateSurface(320, 200, kXrgb8888), 320, 200};
    HostExtensionRequest request{.guid = &processor::kProgressive};
    Check(host.Call(DeviceEntry::CreateExtensionDevice, &request), "CreateExtensionDevice");
    HostExtensionTarget target{.extension = request.extension, .resource = window.surface};
    Check(host.Call(DeviceEntry::ExtensionSetRenderTarget, &target), "ExtensionSetRenderTarget");
    // Bits of a sample's format, as JPEG has its colours: chroma sited in the centre, full range, BT.601
    // matrix.
    constexpr uint32_t kPhotoColors = 1 << 8 | 1 << 12 | 2 << 15;
    const HostVideoSample sample{
        .endTime = 1,
        .format = static_cast<uint32_t>(HostSampleFormat::Progressive) | kPhotoColors,
        .resource = picture.surface,
        .source = {0, 0, picture.width, picture.height},
        .destination = {0, 0, window.width, window.height}};
    HostExtensionBlit blit{.extension = request.extension,
                           .target = {0, 0, window.width, window.height},
                           .samples = &sample,
                           .sampleCount = 1};
    Check(host.Call(DeviceEntry::ExtensionExecute, &blit), "ExtensionExecute");
    host.Call(DeviceEntry::DestroyExtensionDevice, reinterpret_cast<void*>(request.extension));
    return window;
}

/// Sends a command to the encoder, with `surface` if the command needs one (0: none). Throws if it fails.
void Send(sim::OutsideHost& host, HostHandle encoder, EncodeH264CommandRecord& command,
          HostHandle surface = 0) {
    const HostVideoSample samples[] = {{}, {.resource = surface}};
    HostExtensionBlit blit{
        .extension = encoder, .data = &command, .samples = samples, .sampleCount = surface != 0 ? 2u : 1u};
    Check(host.Call(DeviceEntry::ExtensionExecute, &blit), "the encoder's interface");
    Check(static_cast<uint32_t>(command.command.status), "the encoder");
}

/// Encodes `picture` as an H.264 stream of one picture, with the first encode engine, and returns the stream.
std::vector<char> Encode(sim::OutsideHost& host, const Picture& picture) {
    HostExtensionRequest request{.guid = &private_device::kEncoders};
    request.video.width = static_cast<uint32_t>(EncoderInterface::FirstH264);
    Check(host.Call(DeviceEntry::CreateExtensionDevice, &request), "CreateExtensionDevice");
    uint64_t session = 0;
    const auto run = [&](EncodeH264Command number, void* in, void* out, HostHandle surface = 0) {
        EncodeH264CommandRecord command{
            .command = {.number = static_cast<uint32_t>(number), .session = session},
            .input = in,
            .output = out};
        Send(host, request.extension, command, surface);
        session = command.command.session;
    };

    // Application and library exchange versions before anything else.
    EncodeH264Number version{.value = EncodeH264Number::kVersion}, answer;
    run(EncodeH264Command::ExchangeVersions, &version, &answer);
    EncodeH264Stream stream{.width = static_cast<uint32_t>(picture.width),
                            .height = static_cast<uint32_t>(picture.height)};
    EncodeH264SessionRequest wanted{.stream = &stream};
    run(EncodeH264Command::CreateSession, &wanted, nullptr);

    // Signal the photo's colours in the VUI, as players would assume those of video.
    EncodeH264Usability usability;
    EncodeH264Place place{.record = &usability};
    run(EncodeH264Command::GetUsability, &answer, &place);
    usability.video_signal_type_present_flag = usability.video_full_range_flag = 1;
    usability.colour_description_present_flag = 1;
    usability.matrix_coefficients = 6;  // BT.601
    EncodeH264Items::Item setting{.kind = EncodeH264Items::kUsability, .record = &usability};
    EncodeH264Items settings{.count = 1, .items = &setting};
    run(EncodeH264Command::SetParameters, &settings, &answer);

    // Encode the only picture, which is also the stream's end.
    EncodeH264Picture last{.flags = EncodeH264Picture::kHasEnd, .insertsHeaders = 1, .ends = 1};
    EncodeH264Items::Item items[] = {{.kind = EncodeH264Items::kPicture, .record = &last},
                                     {.kind = EncodeH264Items::kInputSurface}};
    EncodeH264Items parts{.count = 2, .items = items};
    run(EncodeH264Command::Encode, &parts, &answer, picture.surface);

    // Poll until the engine has finished.
    EncodeH264Output output;
    while (output.status != EncodeH264Output::kReady) {
        EncodeH264Number room{.value = 1};
        EncodeH264Items outputs{.items = &output};
        run(EncodeH264Command::GetOutputs, &room, &outputs);
    }
    const auto* const data = reinterpret_cast<const char*>(output.data);
    std::vector<char> video(data, data + output.bytes);
    host.Call(DeviceEntry::DestroyExtensionDevice,
              reinterpret_cast<void*>(request.extension));  // and its session
    return video;
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 4) throw std::runtime_error("direct3d9 LIBRARY PHOTO VIDEO");
    void* const library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error(dlerror());
    const auto exchange = reinterpret_cast<decltype(&mmdllInitUMDFuncs)>(dlsym(library, "mmdllInitUMDFuncs"));

    sim::OutsideHost host;
    MmdllHostRecord callbacks = host.Callbacks();
    MmdllEntryTable entries;
    entries.size = sizeof entries;
    exchange(&callbacks, &entries);
    const void* const records[] = {nullptr, &host.RecordB()};
    AdapterCore* const adapter = entries.OpenAdapter(nullptr, &host.RecordA(), records);
    if (!adapter || !host.OpenDevice(entries, adapter))
        throw std::runtime_error("the library refuses the GPU");
    Tell(entries, host.Device());

    const Picture picture = Decode(host, Photo(arguments[2]));
    const Picture window = Show(host, picture);
    const auto pixel = host.Row(window.surface, 0, 100).subspan(4 * 160, 3);
    std::printf("A photo of %d x %d; in the middle of the window it has the colour %02x%02x%02x\n",
                picture.width, picture.height, unsigned(pixel[2]), unsigned(pixel[1]), unsigned(pixel[0]));
    const std::vector<char> video = Encode(host, picture);
    std::ofstream file(arguments[3], std::ios::binary);
    file.write(video.data(), static_cast<std::streamsize>(video.size()));
    if (!file.flush()) throw std::runtime_error(std::string("cannot write ") + arguments[3]);
    std::printf("%s: %zu bytes of H.264\n", arguments[3], video.size());

    host.CloseDevice();
    entries.CloseAdapter(adapter);
    dlclose(library);
    const std::vector<std::string> problems = host.Problems();
    for (const std::string& problem : problems) std::printf("%s\n", problem.c_str());
    return problems.empty() ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
