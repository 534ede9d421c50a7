// Records which nodes belong to which blob.
#pragma once
#include "sense/touch/contacts/records.h"

// Returns the slot that contains the node, or 0 if there is none. Slots before `first` are not searched.
u32 find_slot(const TouchContacts& contacts, Node node, u32 first = kFreeNodes);
// Adds the node to the blob, and removes it from the free nodes.
void add_node(TouchContacts& contacts, u32 slot, Node node);
void expand_bounding_box(TouchBlob& blob, Node node);
void clear_blob(TouchBlob& blob);
