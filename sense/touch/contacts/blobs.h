// The groups of nodes that something touches in one frame: a hill for each finger.
#pragma once
#include "sense/touch/contacts/rules.h"

void tulvo_contacts_reset(TouchContacts& contacts);

// What belongs to no blob is lowered or taken out of the image.
void find_blobs(const TouchGrid& grid, const ContactRules& rules, TouchImage& image, TouchContacts& contacts);
