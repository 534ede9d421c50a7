// A swap contains everything that the host changes in one frame. Layers that it does not change stay as they are.
//
// The firmware reports the end of each submitted swap with driver_calls::swap_done or one of the similar calls, unless
// `wants_no_report` is set. It displays no other frame until the host has answered. Two cases are never reported:
//
// - If swap_submit_pyx returns an error, the host must call cancel_temp_swap, because the firmware may still store the
//   swap. The result of this call does not matter. The system log usually contains the cause of the error.
// - If swap_submit_pyx sets `completed`, the swap has ended without being displayed.
//
// The display reads the pixels from the host's memory as long as it shows them. So the host may only change or free a
// surface after another surface in the same layer was reported as displayed, or after the display was switched off.
//
// Swaps are displayed in the order in which they were submitted. A swap therefore waits for all earlier ones, even if
// its own presentation time is 0 or comes first. To display it before them, set `goes_first`, or drop them with
// cancel_swaps_from. While the host sleeps, waiting swaps are only displayed in always-on mode.
//
// A swap with layers that are not ready delays all later swaps without a time limit, until the host calls swap_signal
// or cancel_swap. Swaps that wait while the display is switched off are not displayed. Swaps that are submitted while
// it is off are displayed when it is on again, so the host should cancel those with an old picture before. An external
// display must then also be connected and have a mode. Switching the display off empties all layers, so the picture is
// only complete after the host has submitted all of its layers again; a background colour alone does not light the
// panel. In always-on mode, disabling the display does not end swaps with a presentation time: they wait until the
// display is enabled again or the host sleeps.
//
// At most two layers can be visible. Layer 2 is in front of layer 0, and layer 0 is in front of layer 1. Layer 3 is not
// displayed unless it has a passthrough format (surface.h), although swaps with it are reported as displayed.
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>

#include "common/types.h"

struct [[gnu::packed]] Rectangle {
  s32 x, y;
  u32 width, height;

  bool is_empty() const { return width == 0 || height == 0; }
  bool operator==(const Rectangle&) const = default;
};

constexpr Rectangle intersection(const Rectangle& a, const Rectangle& b) {
  const s64 left = std::max(a.x, b.x), top = std::max(a.y, b.y);
  const s64 right = std::min(s64{a.x} + a.width, s64{b.x} + b.width);
  const s64 bottom = std::min(s64{a.y} + a.height, s64{b.y} + b.height);
  if (right <= left || bottom <= top) return {};
  return {static_cast<s32>(left), static_cast<s32>(top), static_cast<u32>(right - left),
          static_cast<u32>(bottom - top)};
}

constexpr u32 kSwapLayerCount = 4, kSwapLayerMask = (1 << kSwapLayerCount) - 1;
constexpr u32 kSwapHasBackgroundColour =
    1u << 31;  // bit of `GXVSwap::enabled`: the swap has a background colour

// The purpose of a swap. Swaps with frames of the host have the purpose `kHostFrame`. Most others are created by the
// firmware.
enum SwapIntent : u32 {
  kHostFrame = 0,
  kShowDefaultPicture = 6,  // shows the default picture, for which the host allocates memory
  kShowSecondDefaultPicture = 7,
  // A frame that should only be cached for idle times; it is completed without being displayed.
  kFrameForIdleCache = 8,
  kBlankFrame = 15,
  kSettingsFrame = 19,        // shows the current content with new settings
  kWakeUpForBrightness = 21,  // applies a new brightness although the next frame is due much later
  kWakeUpForPresentation = 22,
  kNoSwap = 23,  // for entries of the swap history that belong to no swap
};
constexpr u32 kSwapIntentCount = 23;

// The panel's refresh mode, as the host requests it from this swap on. In the reduced mode, a refresh takes as long as
// `GXVSwap::refresh_value` refreshes in the full mode, with 16 fractional bits. The firmware only uses these values to
// count the refreshes. They do not change when frames are displayed.
enum RefreshMode : u32 { kKeepRefreshMode = 0, kFullRefreshMode = 1, kReducedRefreshMode = 2 };

// The events that wait_for_swap and kBootWaitForSwap can wait for. Until the first frame, swap 0 counts as displayed, so
// kUntilReplaced waits for that frame.
enum SwapWaitCondition : u32 {
  kUntilReplaced = 0,  // the swap has ended, and is no longer displayed
  kUntilEnded = 1,     // the swap has ended
  kUntilIdle = 2,      // all swaps have ended
  // These two only return whether the display's power is on or off, without waiting. If not, the result is GXV_INVALID,
  // or GXV_BUSY with kDoNotWait.
  kPowerIsOn = 3,
  kPowerIsOff = 4,
  kDoNotWait = 1u << 31,  // flag: return GXV_BUSY instead of waiting
};

struct [[gnu::packed]] GXVSwap {
  // When the frame should appear, in ticks; 0: as soon as possible. Only used if the runtime property `enableAOT`
  // (always-on mode) or `enableNormalMode` is set. Without `enableNormalMode`, a frame can appear up to 50 ms
  // too early if another frame was displayed shortly before.
  u64 presentation_time;
  u64 host_times[6];
  u64 parameters;  // address of a SwapParameters record in the host's memory
  u64 host_values[2];
  u32 swap_id;
  u32 surface_ids[kSwapLayerCount];
  Rectangle source[kSwapLayerCount];
  u32 layer_options[kSwapLayerCount];
  float layer_values[kSwapLayerCount];
  Rectangle destination[kSwapLayerCount];
  // Masks of layers: `enabled` contains the layers that the swap changes, and `completed` those of them whose pixels
  // are ready. When the remaining ones become ready, the host reports this with Gexpo::swap_signal().
  u32 enabled, completed;
  u32 colour;  // background colour behind all layers, as 0x00RRGGBB
  u32 reserved;
  // 0 to 3: clockwise quarter turns; 4: mirrored horizontally, 5: mirrored vertically. A surface can only be rotated by
  // 90 or 270 degrees if the tiling of its planes is kCompressed, kTwiddled or kTiled (SurfacePlane::Tiling).
  u32 rotation[kSwapLayerCount];
  u16 edges[8];
  u32 intent;
  u32 refresh_mode, refresh_value;  // `refresh_mode` is a RefreshMode
  u32 region_counts[kSwapLayerCount];
  Rectangle regions[kSwapLayerCount][4];
  // The changed region, if the swap changes a single layer; in coordinates of that layer's source.
  Rectangle active_region;
  u8 has_active_region;
  u8 reserved2[105];
  u8 keeps_frame_on_screen, is_change, time_is_relative;
  u8 reserved3[20];
  // `is_immediate`: the frame appears as soon as possible, whatever its presentation time. The swap is dropped if the
  // last waiting swap shows a surface and is ready, even if that swap changes other layers. `is_droppable` only has an
  // effect with the boot argument "gxv_drop_obsolete_swap": the swap is dropped if it is more than 8 ms late and other
  // swaps wait behind it.
  u8 is_droppable, has_parameters, goes_first, wants_no_report, is_immediate;
  u8 change_markers[4];
  u8 reserved4[24];
  // A value from the settings with which the display was used last. It has no effect. Only valid if
  // `change_markers[3]` is set.
  double preset;
  u8 reserved5[14];
};
static_assert(offsetof(GXVSwap, source) == 0x64 && offsetof(GXVSwap, enabled) == 0x104);
static_assert(offsetof(GXVSwap, regions) == 0x150 && offsetof(GXVSwap, keeps_frame_on_screen) == 0x2CA);
static_assert(offsetof(GXVSwap, is_droppable) == 0x2E1 && sizeof(GXVSwap) == 792);

using SwapParameters = std::array<u8, 524>;

struct [[gnu::packed]] SwapClient {
  u64 value;
  u8 reserved[5];
  u8 has_extra;
  u8 reserved2[2];
};
static_assert(sizeof(SwapClient) == 16);

// Describes a displayed frame to the host. The record is created when the frame is programmed.
struct [[gnu::packed]] FrameRecord {
  u64 submit_time, presentation_time;
  u64 shown_time;  // when the panel began to show the frame; only set if the host has requested this time
  u8 reserved[16];
  u32 swap_id;
  u32 frame_counter_mask;  // a bit for each counter that the host has enabled
  u8 reserved2[8];
  u32 intent;
  u8 planes[4];  // for each layer, the plane of the pipe that displayed it
  u8 frame_index;
  u8 is_left_out_of_histogram;
  u16 reserved3;
};
static_assert(sizeof(FrameRecord) == 68);

// The indices of `SwapInfoBlobV2::counters`. Unless stated otherwise, they are checksums of a block's output.
enum FrameCounterIndex : u32 {
  kFirstLayerCounter = 0,
  kSecondLayerCounter = 1,
  kThirdLayerCounter = 2,
  kBlendCounter = 3,
  kColourManagerCounter = 4,
  kConfigurationCounter = 5,
  kBlockCounterCount = 6,      // number of counters that belong to a block
  kHostFrameTimeCounter = 10,  // the part of the frame's time that the host has used, in percent
};

struct [[gnu::packed]] SwapInfoBlobV2 {
  FrameRecord frame;
  u32 counters[11];
  u8 reserved[84];
  u32 blend_counter, configuration_counter;
  u8 is_valid;
  u8 reserved2[3];
};
static_assert(sizeof(SwapInfoBlobV2) == 208);

using SwapFlushRecord = std::array<u8, 24>;  // the host ignores the content

struct [[gnu::packed]] SwapReport {
  u64 completion_value;
  u8 has_completion_value;
  u64 reserved;
  u8 is_idle_cache;
};
static_assert(sizeof(SwapReport) == 18);

struct [[gnu::packed]] SwapCompletion {
  static constexpr u32 kMaxInfoBlobs = 8;

  u32 swap_id;
  u8 is_shown;
  SwapReport report;
  SwapInfoBlobV2 infos[kMaxInfoBlobs];
  u32 info_count;
  u8 reserved;
};
static_assert(sizeof(SwapCompletion) == 1692);

// Reports about swaps that were displayed while the host was asleep.
struct [[gnu::packed]] SwapCompletionBatch {
  static constexpr u32 kMaxSwaps = 256;

  std::array<u32, kMaxSwaps> swap_ids;
  u32 count;
  u32 reserved;  // always 1
  std::array<u8, kMaxSwaps> flags;
  std::array<SwapReport, kMaxSwaps> reports;
};
static_assert(sizeof(SwapCompletionBatch) == 5896);
