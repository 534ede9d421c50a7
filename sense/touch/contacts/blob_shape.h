// Where a blob lies, how strong it is and what it looks like.
#pragma once
#include "sense/touch/contacts/rules.h"

void locate_blob(const TouchGrid& grid, const TouchImage& image, TouchBlob& blob);
// The ellipse around a blob's position that its nodes resemble.
TouchShape tulvo_blob_moments(const TouchGrid& grid, const TouchImage& image, TouchBlob& blob);
void measure_blobs(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                   TouchContacts& contacts);
