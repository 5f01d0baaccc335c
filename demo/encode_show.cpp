#include "encode_show.h"

#include <cstdio>
#include <fstream>
#include <stdexcept>
#include <string>

#include "picture_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace {

namespace fs = std::filesystem;

void ExpectCoded(uint32_t status) {
    if (status != 0) throw std::runtime_error("the library refuses to encode");
}

sim::ByteList EncodeWithFirstEngine(sim::Dx9Device& device, const std::vector<sim::Frame>& film) {
    sim::VideoEncoder encoder(device, {.width = film[0].width, .height = film[0].height});
    if (!encoder) throw std::runtime_error("there is no such encoder");
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = film[0].width, .height = film[0].height});
    sim::ByteList stream;
    const auto take = [&] {
        for (const sim::VideoEncoder::Output& output : encoder.Take()) {
            stream.insert(stream.end(), output.data.begin(), output.data.end());
        }
    };
    for (const sim::Frame& frame : film) {
        sim::DrawFrame(device.View(picture), frame);
        ExpectCoded(encoder.Encode(picture));
        take();
    }
    ExpectCoded(encoder.Finish());
    take();
    return stream;
}

sim::ByteList Encode(sim::Dx9Device& device, uint32_t interface, const std::vector<sim::Frame>& film) {
    const bool isHevc = interface == 102;
    sim::PropertyEncoder encoder(device, static_cast<sim::PropertyEncoder::Interface>(interface));
    if (!encoder) throw std::runtime_error("there is no such encoder");
    const uint32_t widthId = isHevc ? 1 : 2, inputId = isHevc ? 94 : 89;
    ExpectCoded(encoder.Set(widthId, film[0].width));
    ExpectCoded(encoder.Set(widthId + 1, film[0].height));
    ExpectCoded(encoder.SetState(sim::PropertyEncoder::kRunning));
    const sim::SurfaceHandle picture =
        device.CreateSurface({.width = film[0].width, .height = film[0].height});
    sim::ByteList stream;
    for (const sim::Frame& frame : film) {
        sim::DrawFrame(device.View(picture), frame);
        ExpectCoded(encoder.SetSurface(inputId, picture));
        ExpectCoded(encoder.Encode());
        while (const auto output = encoder.Poll()) {
            stream.insert(stream.end(), output->data.begin(), output->data.end());
        }
    }
    return stream;
}

}  // namespace

size_t EncodeShow::Run(sim::Dx9Device& device, const std::vector<sim::Frame>& film,
                       const fs::path& folderPath) const {
    const sim::ByteList stream =
        interface == 101 ? EncodeWithFirstEngine(device, film) : Encode(device, interface, film);
    fs::create_directories(folderPath);
    const std::string file = folderPath / clip;
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(stream.data()), static_cast<std::streamsize>(stream.size()));

    const sim::Clip coded = sim::OpenClip(file);
    sim::ClipPlayer player(device, coded);
    const std::vector<sim::Frame> shown = player.Play();
    if (shown.size() != film.size() || (isExact && shown != film)) {
        throw std::runtime_error("the stream shows other pictures than were encoded");
    }
    for (size_t i = 0; i < shown.size(); ++i) {
        char name[32];
        std::snprintf(name, sizeof(name), "%02zu.png", i);
        WritePicture(folderPath / name, shown[i], {});
    }
    return stream.size();
}
