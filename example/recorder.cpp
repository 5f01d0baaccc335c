// An application that records a window, on a Direct3D 11 host whose GPU has a newer encoder. Call: recorder
// LIBRARY VIDEO

#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <fstream>
#include <stdexcept>

#include "direct3d11.h"
#include "mmd/private_devices.h"
#include "mmd/property_encoder_records.h"
#include "simulator/host/outside_host.h"

namespace {

using namespace mmd;
using Property = EncodeH264Property;

constexpr uint32_t kWidth = 640, kHeight = 480, kPicturesPerSecond = 60;

/// Encodes pictures of a window with the library's H.264 encoder, and writes the stream into a file.
/// Applications reach the encoders as a decoder with a private GUID, and set them up by numbered properties.
class Recorder {
public:
    Recorder(const DxxFunctionTable& table, const char* path) : table_(table), file_(path, std::ios::binary) {
        DxxDecoderArguments arguments{.description = {private_device::kEncoders}, .config = {}};
        arguments.description.width = static_cast<uint32_t>(EncoderInterface::H264);
        Check(table.CreateDecoder(table.device, &arguments, &encoders_), "CreateDecoder");
        PropertySessionRequest request{.session = &session_};
        Run(request, "the encoder");

        Set(Property::kWidth, kWidth);
        Set(Property::kHeight, kHeight);
        Set(Property::kFrameRateNumerator, kPicturesPerSecond);
        Set(Property::kRateControlMethod, static_cast<uint32_t>(EncodeRateMethod::Limited));
        Set(Property::kTargetBitrate, 4'000'000);
        Set(Property::kPeakBitrate, 6'000'000);
        // A key picture with headers every two seconds, so that players can seek.
        Set(Property::kKeyPeriod, 2 * kPicturesPerSecond);
        Set(Property::kHeaderRepeatMode, static_cast<uint32_t>(EncodeHeaderRepeat::EachPeriod));
        const EncodeSignal signal;  // BT.709
        PropertyUsability usability{.command = {.number = Number(PropertyEncoderCommand::SetUsability)},
                                    .part = PropertyUsability::kSignal,
                                    .values = &signal};
        Run(usability, "SetUsability");
        SetState(PropertyStateChange::kRunning);
    }

    /// Encodes the window as the next picture, unless the GPU is still busy with earlier ones.
    void Add(const Ticket* window) {
        PropertyWrite input{.property = Property::kInputPicture, .value = {.type = PropertyType::Handle}};
        Run(input, "the window", window);
        uint32_t number = 0;
        PropertyEncode encode{.command = {.number = Number(PropertyEncoderCommand::Encode)},
                              .number = &number};
        const ClientStatus status = Send(encode, "Encode");
        if (status == ClientStatus::Busy) {  // the GPU is too slow, so this picture is dropped
            ++lost_;
        } else {
            Check(static_cast<uint32_t>(status), "Encode");
        }
        TakeCoded();
    }

    /// Ends the stream and the session, and returns how many pictures were written.
    uint32_t Finish() {
        SetState(PropertyStateChange::kIdle);
        TakeCoded();
        table_.DestroyDecoder(table_.device, &encoders_);  // and the session
        if (lost_ != 0) std::fprintf(stderr, "%u pictures were lost\n", lost_);
        if (!file_.flush()) throw std::runtime_error("the recording can't be written");
        return pictures_;
    }

private:
    static constexpr uint32_t Number(PropertyEncoderCommand command) {
        return static_cast<uint32_t>(command);
    }
    /// The part that all commands begin with.
    static EncodeCommand& HeadOf(EncodeCommand& command) { return command; }
    static EncodeCommand& HeadOf(auto& command) { return command.command; }
    /// Sends a command, with `surface` if it needs one, and returns its status. Throws if the entry doesn't
    /// know the command.
    ClientStatus Send(auto& command, const char* step, const Ticket* surface = nullptr) {
        HeadOf(command).session = session_;
        const uint32_t slice = 0;
        const EncodeInput input{.command = &command, .slices = surface ? &slice : nullptr};
        const DxxDecoderExtension extension{.input = &input,
                                            .inputSize = sizeof input,
                                            .resourceCount = surface ? 1u : 0u,
                                            .resources = surface ? &surface : nullptr};
        Check(table_.DecoderExtension(table_.device, &encoders_, &extension), step);
        return HeadOf(command).status;
    }
    void Run(auto& command, const char* step, const Ticket* surface = nullptr) {
        Check(static_cast<uint32_t>(Send(command, step, surface)), step);
    }
    PropertyValue Get(uint32_t property) {
        PropertyValue value;
        PropertyRead read{.property = property, .value = &value};
        Run(read, "GetProperty");
        return value;
    }
    /// Sets a property to `value`. Reading it first gives the type that it must be written with.
    void Set(uint32_t property, uint64_t value) {
        PropertyWrite write{.property = property, .value = Get(property)};  // for its type
        write.value.value = value;
        Run(write, "SetProperty");
    }
    void SetState(uint32_t state) {
        PropertyStateChange change{.state = state};
        Run(change, "SetState");
    }
    /// Writes the pictures that the encoder has finished into the file, until there are no more.
    void TakeCoded() {
        EncodeCommand poll{.number = Number(PropertyEncoderCommand::Poll)};
        for (;;) {
            const ClientStatus status = Send(poll, "Poll");
            if (status == ClientStatus::NothingYet) return;
            if (status == ClientStatus::Failed) {  // the engine has lost a picture, but later ones may follow
                ++lost_;
                continue;
            }
            Check(static_cast<uint32_t>(status), "Poll");
            const auto told = [this](OutputProperty property) {
                return Get(Property::kFirstOutput + static_cast<uint32_t>(property)).value;
            };
            file_.write(reinterpret_cast<const char*>(told(OutputProperty::Data)),
                        static_cast<std::streamsize>(told(OutputProperty::Bytes)));
            pictures_ += told(OutputProperty::IsLast) != 0;
        }
    }

    const DxxFunctionTable& table_;
    std::ofstream file_;
    Ticket encoders_{};
    uint64_t session_ = 0;
    uint32_t pictures_ = 0, lost_ = 0;
};

/// Draws picture `number` of the window: a square that moves by four pixels a picture, on a plain background.
void Draw(sim::OutsideDx11Host& host, const Ticket* window, uint32_t number) {
    constexpr uint32_t kGround = 0x204060, kSquare = 0xFFA020, kSide = 96;
    const uint32_t left = 4 * number % (kWidth - kSide), top = (kHeight - kSide) / 2;
    for (uint32_t y = 0; y < kHeight; ++y) {
        const std::span<std::byte> row = host.Row(window, 0, y);
        for (uint32_t x = 0; x < kWidth; ++x) {
            const bool isInside = x - left < kSide && y - top < kSide;
            std::memcpy(&row[sim::InTiles(4 * x)], isInside ? &kSquare : &kGround, 4);
        }
    }
}

}  // namespace

int main(int count, char** arguments) try {
    if (count != 3) throw std::runtime_error("recorder LIBRARY VIDEO");
    void* const library = Load(arguments[1]);
    sim::OutsideDx11Host host({.family = 146, .revision = 1});
    const DxxFunctionTable* const table = &OpenDevice(host, library);

    Recorder recorder(*table, arguments[2]);
    const Ticket* const window = host.CreateSurface(kWidth, kHeight, kXrgb8888, 0, {.isTiled = true});
    for (uint32_t i = 0; i < kPicturesPerSecond; ++i) {
        Draw(host, window, i);
        recorder.Add(window);
    }
    std::printf("%s: a recording of %u pictures\n", arguments[2], recorder.Finish());

    host.CloseDevice();
    dlclose(library);
    const std::vector<std::string> problems = host.Problems();
    for (const std::string& problem : problems) std::printf("%s\n", problem.c_str());
    return problems.empty() ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
