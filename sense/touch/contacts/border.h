// A finger at the edge of the glass also covers an area without nodes. These functions estimate the values that nodes
// in this area would measure. Without them, the finger's calculated position would be too far inside.
#pragma once
#include "sense/touch/contacts/rules.h"

// Estimates the values of a ring of nodes around the sensor. The sensor must have 7 or 8 rows and 6 columns.
void extrapolate_border(const TouchGrid& grid, TouchImage& image, TouchContacts& contacts);
// Adds the estimated nodes to the adjacent blobs.
void assign_border_nodes(const TouchGrid& grid, const TouchImage& image, TouchContacts& contacts);
