#pragma once

#include "encode/framework/interface_handler.h"

namespace mmd::first {

/// Byte offsets of the session's handle in a command, and of fields in the records that the command's input
/// and output point to. These begin with their size and flags; which fields follow depends on the command.
inline constexpr size_t kCommandSession = 8;
inline constexpr size_t kRecordFlags = 4, kFirstField = 8, kSecondField = 16;

/// Finds the item `tag` in a block of tagged items, with which tools pass further values. Returns its
/// content; empty if `block` is null or has no such item, or if it holds less than `bytes`.
ClientRecord FindTaggedBlock(ClientRecord block, uint32_t tag, size_t bytes);

/// The interface's first version that knows streams with layers.
inline constexpr uint32_t kFirstWithLayers = 4;

}  // namespace mmd::first
