#pragma once

#include "encode/framework/kel_extension.h"

namespace mmd {

/// How applications reach the H.264 encoders of the newer engines.
extern const KelExtension::Interface kKelH264Interface;

}  // namespace mmd
