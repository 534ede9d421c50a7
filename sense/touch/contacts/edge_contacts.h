// Detects fingers beyond the edge of the glass, which may only affect the outermost row.
#pragma once
#include "sense/touch/contacts/rules.h"

// Does nothing if the glass is touched elsewhere.
void find_edge_contacts(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                        TouchContacts& contacts);
