#include "sense/touch/contacts/blob_nodes.h"

#include <algorithm>

u32 find_slot(const TouchContacts& contacts, Node node, u32 first) {
  for (u32 slot = first; slot < kBlobSlotCount; ++slot)
    if (contacts.blobs[slot].nodes.contains(node)) return slot;
  return 0;
}

void add_node(TouchContacts& contacts, u32 slot, Node node) {
  contacts.blobs[kFreeNodes].nodes.remove(node);
  TouchBlob& blob = contacts.blobs[slot];
  blob.nodes.add(node);
  ++blob.size;
  expand_bounding_box(blob, node);
}

void expand_bounding_box(TouchBlob& blob, Node node) {
  blob.first_row = std::min(blob.first_row, static_cast<u8>(node.row));
  blob.last_row = std::max(blob.last_row, static_cast<u8>(node.row));
  blob.first_column = std::min(blob.first_column, static_cast<u8>(node.column));
  blob.last_column = std::max(blob.last_column, static_cast<u8>(node.column));
}

void clear_blob(TouchBlob& blob) {
  blob.nodes = {};
  blob.size = blob.weight = 0;
}
