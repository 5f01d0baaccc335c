#pragma once

#include <cstdint>

namespace mmd {

/// The parts of an encode engine's configuration: a bit for each.
struct ConfigPart {
    enum : uint32_t {
        FrameSize = 1 << 0,
        Layers = 1 << 1,
        SliceControl = 1 << 2,
        StreamOptions = 1 << 3,  ///< the coding tools
        Tuning = 1 << 4,
        Deblocking = 1 << 5,
        Preset = 1 << 6,
        SessionWord = 1 << 7,
        TuningTable = 1 << 8,
        RateControl = 1 << 9,
        PictureFlag = 1 << 10,
        Quantizer = 1 << 11,
        LayerRate = 1 << 12,  ///< and those of layers 1 to 3
        LayerQp = LayerRate << 4,
        AllLayers = 0xFF * LayerRate,
    };
};

/// What an engine has of a session's settings, and what it has yet to hear. Where an encoder seems to ignore
/// a setting, its part isn't due although it should be.
class SentConfig {
public:
    /// Parts of which the engine's own values are right until they change needn't be sent.
    explicit SentConfig(uint32_t rightAtFirst = 0) { OnStop(rightAtFirst); }

    uint32_t Due() const { return ~sent_; }

    void OnSent(uint32_t parts) { sent_ |= parts; }
    /// The session has other values than the engine.
    void OnChange(uint32_t parts) {
        sent_ &= ~parts;
        right_ &= ~parts;
    }
    /// A preset takes the place of the tuning.
    void OnPreset() {
        OnChange(ConfigPart::Preset);
        sent_ |= ConfigPart::Tuning;
        right_ |= ConfigPart::Tuning;
    }
    /// The engine may not have got what was sent.
    void OnLoss() { sent_ = right_; }
    /// The engine forgets the session.
    void OnStop(uint32_t rightAtFirst) { sent_ = right_ = rightAtFirst; }

private:
    uint32_t sent_ = 0;
    uint32_t right_ = 0;  ///< parts that needn't be sent, whatever the engine has lost
};

}  // namespace mmd
