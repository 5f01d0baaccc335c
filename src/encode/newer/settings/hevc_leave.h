#pragma once

namespace mmd {

class Settings;

/// Whether the settings leave the HEVC side of the engines that both decode and encode switched on.
class HevcLeave {
public:
    explicit HevcLeave(const Settings& settings);

    bool GetFlag() const { return flag_; }

private:
    bool flag_;
};

}  // namespace mmd
