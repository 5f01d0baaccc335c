#pragma once

#include "encode/framework/kel_extension.h"

namespace mmd {

/// How applications reach the HEVC encoders: of the newer engines, and of the decode engine by itself.
extern const KelExtension::Interface kKelHevcInterface;
extern const KelExtension::Interface kHevcEncInterface;

}  // namespace mmd
