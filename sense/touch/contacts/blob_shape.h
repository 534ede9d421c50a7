// Calculates the position, the strength and the shape of blobs.
#pragma once
#include "sense/touch/contacts/rules.h"

void locate_blob(const TouchGrid& grid, const TouchImage& image, TouchBlob& blob);
// Returns the ellipse that the blob's nodes form around its position.
TouchShape tulvo_blob_moments(const TouchGrid& grid, const TouchImage& image, TouchBlob& blob);
void measure_blobs(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                   TouchContacts& contacts);
