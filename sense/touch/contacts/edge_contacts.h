// Detects fingers just beyond the top or bottom edge of the glass. Only the outermost row of the sensor measures them.
#pragma once
#include "sense/touch/contacts/rules.h"

// Does nothing if the glass is touched elsewhere.
void find_edge_contacts(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                        TouchContacts& contacts);
