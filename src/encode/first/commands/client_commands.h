#pragma once

#include "encode/framework/interface_handler.h"

namespace mmd::first {

/// Places in a command, and in every record of one.
inline constexpr size_t kCommandSession = 8;
inline constexpr size_t kRecordFlags = 4, kFirstField = 8, kSecondField = 16;

/// Optional parts of a record come as tagged items in a block of their own. Null without such an item, and
/// when it holds less than `bytes`.
ClientRecord FindTaggedBlock(ClientRecord block, uint32_t tag, size_t bytes);

/// The interface's first version that knows streams with layers.
inline constexpr uint32_t kFirstWithLayers = 4;

}  // namespace mmd::first
