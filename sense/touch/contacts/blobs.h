// Finds blobs: groups of touched nodes in one frame. Each finger forms a hill, which becomes one blob.
#pragma once
#include "sense/touch/contacts/rules.h"

void tulvo_contacts_reset(TouchContacts& contacts);

// Also changes the image: subtracts a small constant from all values, and reduces those at the border of a blob
// gradually to 0.
void find_blobs(const TouchGrid& grid, const ContactRules& rules, TouchImage& image, TouchContacts& contacts);
