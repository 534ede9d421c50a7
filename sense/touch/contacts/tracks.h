// Contacts: blobs that are followed from one frame to the next.
#pragma once
#include "sense/touch/contacts/records.h"

void tulvo_tracks_reset(TouchContacts& contacts);

// Gives each blob the track of the one that lay there before, or a new one.
void bind_blobs(const TouchGrid& grid, PreviousBlobs previous, TouchContacts& contacts);
bool tulvo_track_confirm(TouchBlob& blob, TouchTrack& track);
