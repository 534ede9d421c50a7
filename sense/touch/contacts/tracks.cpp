#include "sense/touch/contacts/tracks.h"

#include <algorithm>
#include <bit>

namespace {
constexpr s16 kMinNewContactStrength = 12,
              kMinContinuedContactStrength = 6;  // minimum strengths to begin and to continue a contact

struct Overlaps {
  // The number of nodes that a blob of this frame shares with a blob of the previous frame.
  u32 nodes[kBlobSlotCount][kBlobSlotCount] = {};

  Overlaps(PreviousBlobs previous, const TouchContacts& contacts) {
    for (u32 now = kFirstBlob; now < static_cast<u32>(contacts.blob_count); ++now)
      for (u32 before = kFirstBlob; before < kBlobSlotCount; ++before)
        for (u32 row = 0; const u16 nodes_before : previous.nodes(before))
          if (const u32 shared = nodes_before & contacts.blobs[now].nodes.rows[row++])
            nodes[now][before] += static_cast<u32>(std::popcount(shared));
  }
  // These functions return the slot with the largest overlap, or 0 if there is none.
  u32 before(u32 now) const {
    u32 best = 0;
    for (u32 slot = kFirstBlob; slot < kBlobSlotCount; ++slot)
      if (nodes[now][slot] > nodes[now][best]) best = slot;
    return best;
  }
  u32 now(u32 before) const {
    u32 best = 0;
    for (u32 slot = kFirstBlob; slot < kBlobSlotCount; ++slot)
      if (nodes[slot][before] > nodes[best][before]) best = slot;
    return best;
  }
};

void assign_track(TouchBlob& blob, TouchTrack& track) {
  blob.track = track.id;
  track.slot = blob.slot;
}

// Gives the blob a free track. If the blob is too faint, the track is reset but stays unused.
void begin_track(TouchBlob& blob, TouchContacts& contacts) {
  const auto tracks = contacts.live_tracks();
  const auto track =
      std::ranges::find_if(tracks, [](const TouchTrack& each) { return each.age > kMinTrackReuseAge; });
  if (track == tracks.end()) return;
  track->age = track->frames = track->flags = track->slot = 0;
  track->status = ContactStatus::none;
  track->threshold_dropped = contacts.threshold_dropped;
  if (blob.strength >= kMinNewContactStrength) assign_track(blob, *track);
}

void store_blobs(const TouchGrid& grid, const TouchContacts& contacts, PreviousBlobs previous) {
  for (u32 slot = kFirstBlob; slot < kBlobSlotCount; ++slot) {
    const TouchBlob& blob = contacts.blobs[slot];
    const auto enlarged = previous.nodes(slot).first(static_cast<u32>(grid.rows + 2));
    previous.tracks[slot] = blob.track;
    if (!blob.size) {
      std::ranges::fill(enlarged, u16{0});
      continue;
    }
    for (u32 row = 0; row < enlarged.size(); ++row) {
      const u32 here = blob.nodes.rows[row], above = row ? blob.nodes.rows[row - 1] : 0u;
      const u32 below = row + 1 < enlarged.size() ? blob.nodes.rows[row + 1] : 0u;
      enlarged[row] = static_cast<u16>(here | here << 1 | here >> 1 | above | below);
    }
  }
}
}  // namespace

bool tulvo_track_confirm(TouchBlob& blob, TouchTrack& track) {
  if (track.age > 1 ||
      blob.strength < (track.frames > 1 ? kMinContinuedContactStrength : kMinNewContactStrength))
    return false;
  assign_track(blob, track);
  return true;
}

void tulvo_tracks_reset(TouchContacts& contacts) {
  for (u32 id = 0; id < kTrackCount; ++id) {
    contacts.tracks[id] = {};
    contacts.tracks[id].id = static_cast<u8>(id);
    contacts.tracks[id].age = kUnusedTrackAge;
  }
  contacts.flags = 0;
  contacts.summary = {};
}

void assign_tracks(const TouchGrid& grid, PreviousBlobs previous, TouchContacts& contacts) {
  const Overlaps overlaps(previous, contacts);
  const auto track_before = [&](const TouchBlob& blob) -> TouchTrack* {
    const u32 before = overlaps.before(blob.slot), track = before ? previous.tracks[before] : 0u;
    // The host may have written an invalid track.
    return track && track < kTrackCount ? &contacts.tracks[track] : nullptr;
  };
  for (TouchTrack& track : contacts.live_tracks()) track.slot = 0;
  for (TouchBlob& blob : contacts.live_blobs())
    if (TouchTrack* const track = track_before(blob);
        track && overlaps.now(overlaps.before(blob.slot)) == blob.slot)
      tulvo_track_confirm(blob, *track);
  for (TouchBlob& blob : contacts.live_blobs()) {
    if (!blob.size || blob.track) continue;
    TouchTrack* const track = track_before(blob);
    if (!track || track->slot || !tulvo_track_confirm(blob, *track)) begin_track(blob, contacts);
  }
  store_blobs(grid, contacts, previous);
}
