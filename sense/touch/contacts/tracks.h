// Tracks: contacts that are followed from one frame to the next.
#pragma once
#include "sense/touch/contacts/records.h"

void tulvo_tracks_reset(TouchContacts& contacts);

// Assigns each blob the track of the blob at the same place in the previous frame, or a new one.
void assign_tracks(const TouchGrid& grid, PreviousBlobs previous, TouchContacts& contacts);
bool tulvo_track_confirm(TouchBlob& blob, TouchTrack& track);
