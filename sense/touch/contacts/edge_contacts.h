// A finger beyond the edge may show on the outermost row only.
#pragma once
#include "sense/touch/contacts/rules.h"

// Only if nothing else is touched.
void find_edge_contacts(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                        TouchContacts& contacts);
