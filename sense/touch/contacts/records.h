// The touch records that are kept from one frame to the next. The host can read and write them as a whole, so the
// layout is fixed.
#pragma once
#include <optional>
#include <span>

#include "sense/touch/contacts/grid.h"

// The shape of a group of touched nodes.
struct TouchShape {
  u16 orientation;   // angle of the long axis; a full turn is 65536
  s16 major, minor;  // length and width
  s16 aspect;        // the ratio of length and width in 256ths
};
struct TouchBlob {
  TouchPosition position;
  s16 strength;
  s16 density;  // strength in relation to the size
  s32 quarter_sum;
  TouchShape shape;
  u8 first_row, last_row, first_column, last_column;
  s32 weakness_score, width_score;  // 0 to 256
  u32 edges;                        // the edges of the sensor that the blob touches
  s32 weight;
  u8 peak_row, peak_column;
  u8 slot;
  u8 track;  // 0 if the blob has no track
  NodeSet nodes;
  s32 size;  // number of nodes; 0 if there is no blob
  s16 peak;
  u16 reserved;

  Node peak_node() const { return {peak_row, peak_column}; }
};
static_assert(sizeof(TouchBlob) == 72 && offsetof(TouchBlob, nodes) == 44 && offsetof(TouchBlob, size) == 64);

// The first two slots are not blobs. kFreeNodes contains the touched nodes that have not been assigned to a blob yet,
// and kBackground those that belong to no blob.
enum BlobSlot : u32 { kFreeNodes, kBackground, kFirstBlob, kBlobSlotCount = 8 };

enum class ContactPhase : u32 {
  none,
  touched_down,  // new in this frame
  touching,      // not accepted yet
  just_accepted,
  accepted,
  just_released,
  released,  // no longer counts as a touch, but the finger is still there
  lifted,    // the finger has left the glass in this frame
};
enum class ContactStatus : u8 {
  none = 0,
  first_finger = 1,
  additional_finger = 2,
  entered_over_edge = 4,
  wide = 5,
  large_object = 6,
  unused = 7,
  under_large_object = 8,
  merged = 9,  // has merged into a neighbouring contact
  weak = 10,
  persistently_wide = 11,
  rejected = 12,
  held_back = 13,
};

// Data of screening and gesture recognition about a contact.
struct TrackScreeningState {
  u8 is_held, countdown, is_latched, is_held_permanently;  // these fields are for contacts at an edge
  u8 may_be_swipe;
  u8 gesture, direction, reserved;
  TouchPosition reference;
  // The largest and smallest offset of a single step. Only for hosts, which can read this record.
  TouchPosition largest_offset, smallest_offset;
};

// A contact, followed from one frame to the next.
struct TouchTrack {
  // When a contact begins, the fields up to `reserved1` are set to 0.
  TouchPosition position;  // smoothed
  s16 strength, density;
  s32 weakness_score, width_score;
  u32 weak_frames;
  TouchPosition touched_down;
  u16 host_value, reserved0;
  s32 velocity_x, velocity_y;
  s32 strength_rate;
  u32 speed;
  u16 heading, reserved1;

  TouchPosition previous_position;
  u32 previous_speed;
  s16 largest_density;
  u8 id;
  u8 slot;  // slot of its blob in this frame, or 0 if it has none
  ContactStatus status;
  u8 reserved2[3];
  ContactPhase phase;
  u16 flags, reserved3;
  u32 age;     // frames since it last had a blob
  u32 frames;  // successive frames in which it has had a blob
  TouchShape shape;
  u8 shape_jumped, reserved4[3];
  u32 touch_time;
  u32 first_span, second_span;
  u32 accept_time, release_time, lift_time;
  u32 reserved5;  // set to 0 when a contact begins, like `reserved7`; `reserved8` is set to 32767
  s16 largest_strength;
  TouchPosition accepted_at;
  TouchPosition most, least;
  u16 reserved6;
  u32 reserved7;
  s16 reserved8;
  u8 reserved9[10];
  TouchPosition start, smoothed_position;
  u8 edge_latch, reserved10;
  s16 largest_major;
  u8 max_tracks, reserved11[3];
  u32 is_begun;
  struct Point {
    float x, y;  // in millimetres
  } measured, filtered, filtered_before;
  s16 previous_strength, previous_blob_density;
  TouchPosition first_step;
  u32 wide_frames;
  u8 merged, reserved12;
  s16 previous_major, previous_minor, previous_density;
  u8 is_weak, threshold_dropped;
  s16 largest_peak;
  u32 edge_time, wide_time;
  TrackScreeningState screening;
  float score;  // the result of ContactRules::score() minus 100
};
static_assert(sizeof(TouchTrack) == 252 && offsetof(TouchTrack, previous_position) == 48 &&
              offsetof(TouchTrack, age) == 72 && offsetof(TouchTrack, shape) == 80 &&
              offsetof(TouchTrack, touch_time) == 92 && offsetof(TouchTrack, accepted_at) == 122 &&
              offsetof(TouchTrack, start) == 152 && offsetof(TouchTrack, measured) == 172 &&
              offsetof(TouchTrack, merged) == 208 && offsetof(TouchTrack, edge_time) == 220 &&
              offsetof(TouchTrack, score) == 248);

constexpr u32 kTrackCount = 5;  // the first track is never used
// Values of TouchTrack::age, in frames. A track that has never been used has the age kUnusedTrackAge. A new contact can
// use any track whose age is above kMinTrackReuseAge.
constexpr u32 kUnusedTrackAge = 5000, kMinTrackReuseAge = 2;

struct FrameSummary {
  s32 live, previous_live;
  s32 in_second_frame;
  s32 reported, previous_reported;
  s32 lifted, changed;
  s32 strength, previous_strength;
  s32 largest_strength, previous_largest_strength;
  u32 reserved;
  struct {
    u32 begun, accepted, grown, released, lifted;  // a bit for each track
  } tracks;
};

// Changes its state only after a condition has lasted for some time.
struct EdgeHysteresis {
  u8 is_on, reserved[3];
  u32 on_time, off_time;
};

struct PalmRecord {
  s32 min_border_difference;
  u8 max_touched, max_on_border;
  s16 largest;
  u8 side_hits, reserved;
  u16 frames;
};

// The probabilities of the three kinds of touch; see TouchKindEstimator.
struct TouchKindEstimate {
  float previous[3], probabilities[3];
  s16 countdown_b, countdown_a, chosen, reserved;
  float confidence;
};

// Data of the processing stages before and after the contact search.
struct ScreeningRecord {
  u8 large_frames, reserved0[3];
  u32 large_time, large_duration;
  s32 activity_level;
  u32 quiet_since, busy_since;
  u8 is_busy, reserved1[3];  // much of the glass is active, so only strong touches count
  s32 activity, previous_activity;
  u32 removed_tracks, reserved2[3];
  PalmRecord palms[4];
  EdgeHysteresis left_edge, right_edge;
  TouchKindEstimate estimate;
  u32 options;
  u8 touch_flags, reserved3[3];
  u32 stable_time;
  s32 watchdog_level;
  u32 reserved4;
  s32 press_total;
  u32 press_time, check_time, moving_time;
  u8 lacks_baselines, reserved5[3];
  u8 window[16];
  u32 window_filled, window_length, window_index, reserved6;
};
static_assert(sizeof(ScreeningRecord) == 232 && offsetof(ScreeningRecord, palms) == 52 &&
              offsetof(ScreeningRecord, estimate) == 124 && offsetof(ScreeningRecord, options) == 160 &&
              offsetof(ScreeningRecord, window) == 200);

// Options that the host sets.
enum TouchOptions : u32 {
  kNoBorderEstimation = 1 << 0,  // does not estimate values around the sensor
  kHoldBackContacts = 1 << 2,    // holds back every contact
  kForceBusyScreening = 1 << 4,
  kNoSmoothing = 1 << 7,
};
// The upper half of the options is for tests: it replaces a decision of the firmware.
enum class TouchTestOverride : u8 { kind = 1, mode = 2 };
constexpr std::optional<u8> find_test_override(u32 options, TouchTestOverride decision) {
  if ((options >> 16 & 0xFF) != static_cast<u8>(decision)) return std::nullopt;
  return static_cast<u8>(options >> 24);
}

struct TouchTiming {
  u32 previous_number, number, step;
  u32 time, previous_time;  // in milliseconds
  u32 span, previous_span;  // in twelfths of a millisecond
  u32 time_step;
};

struct TouchContacts {
  s32 blob_count, previous_blob_count;  // number of slots in use
  TouchBlob blobs[kBlobSlotCount];
  u8 threshold_dropped, reserved[3];
  TouchTrack tracks[kTrackCount];
  u16 flags, previous_flags;
  FrameSummary summary;
  ScreeningRecord screening;

  std::span<TouchBlob> live_blobs() {
    return std::span(blobs).subspan(kFirstBlob, static_cast<u32>(blob_count) - kFirstBlob);
  }
  std::span<TouchTrack> live_tracks() { return std::span(tracks).subspan(1); }
};

// The blobs of the previous frame, each enlarged by one node in every direction, and their tracks.
struct PreviousBlobs {
  std::span<u8, kBlobSlotCount> tracks;
  std::span<u16> rows;  // the rows of all slots, one slot after the other

  std::span<u16> nodes(u32 slot) const {
    const std::size_t count = rows.size() / kBlobSlotCount;
    return rows.subspan(slot * count, count);
  }
};

// The record's size depends on the number of rows, which differs between the two kinds of glass.
template <u32 kRows>
struct TouchRecord {
  TouchTiming timing;
  u8 previous_tracks[kBlobSlotCount];
  u16 previous_rows[kBlobSlotCount * kRows];
  TouchContacts contacts;

  PreviousBlobs previous_blobs() { return {std::span(previous_tracks), std::span(previous_rows)}; }
};
static_assert(sizeof(TouchRecord<10>) == 2352 && offsetof(TouchRecord<10>, contacts.tracks) == 788 &&
              offsetof(TouchRecord<10>, contacts.summary) == 2052);
static_assert(sizeof(TouchRecord<9>) == 2336 && offsetof(TouchRecord<9>, contacts.tracks) == 772 &&
              offsetof(TouchRecord<9>, contacts.flags) == 2032);
