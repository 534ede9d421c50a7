// Which blob has which node.
#pragma once
#include "sense/touch/contacts/records.h"

// The first slot from `first` on that has the node; 0: none has.
u32 slot_of(const TouchContacts& contacts, Node node, u32 first = kFreeNodes);
void add_node(TouchContacts& contacts, u32 slot, Node node);  // takes it out of the free ones
void grow_box(TouchBlob& blob, Node node);
void empty(TouchBlob& blob);
