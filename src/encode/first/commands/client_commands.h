#pragma once

#include "encode/framework/interface_handler.h"

namespace mmd::first {

/// Places in a command, and in every record of one.
// Byte offsets: of the session's handle in a command, and in the records that its input and output point to,
// which all begin with their size. The first field of a record is a 32-bit value, the second one a pointer.
inline constexpr size_t kCommandSession = 8;
inline constexpr size_t kRecordFlags = 4, kFirstField = 8, kSecondField = 16;

/// Finds the item `tag` in a block of tagged items, with which tools pass further values. Returns its
/// content; empty if `block` is null or has no such item, or if it holds less than `bytes`.
ClientRecord FindTaggedBlock(ClientRecord block, uint32_t tag, size_t bytes);

/// The interface's first version that knows streams with layers.
inline constexpr uint32_t kFirstWithLayers = 4;

}  // namespace mmd::first
