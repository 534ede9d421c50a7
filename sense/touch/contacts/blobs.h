// Finds blobs: groups of touched nodes in one frame. Each finger forms a hill, which becomes one blob.
#pragma once
#include "sense/touch/contacts/rules.h"

void tulvo_contacts_reset(TouchContacts& contacts);

// Also reduces the values of nodes that belong to no blob, or removes them from the image.
void find_blobs(const TouchGrid& grid, const ContactRules& rules, TouchImage& image, TouchContacts& contacts);
