// A finger at the edge of the glass covers nodes that do not exist. Without them it would seem to lie further inside.
#pragma once
#include "sense/touch/contacts/rules.h"

// Imagines what the nodes around the sensor would measure. Needs 7 or 8 rows and 6 columns.
void imagine_border(const TouchGrid& grid, TouchImage& image, TouchContacts& contacts);
// Gives them to the blobs beside them.
void assign_border(const TouchGrid& grid, const TouchImage& image, TouchContacts& contacts);
