// A swap: what the host wants to see on the display, and what it is told when that has happened.
#pragma once
#include <cstddef>

#include "common/types.h"

struct [[gnu::packed]] Rectangle {
  s32 x, y;
  u32 width, height;

  bool is_empty() const { return width == 0 || height == 0; }
};

constexpr u32 kSwapLayers = 4, kSwapLayerMask = (1 << kSwapLayers) - 1;
constexpr u32 kSwapHasColour = 1u << 31;  // in the mask of enabled layers

struct [[gnu::packed]] GXVSwap {
  u64 presentation_time;
  u64 host_times[6];
  u64 parameters;
  u64 host_values[2];
  u32 swap_id;
  u32 surface_ids[kSwapLayers];
  Rectangle source[kSwapLayers];
  u32 layer_options[kSwapLayers];
  float layer_values[kSwapLayers];
  Rectangle destination[kSwapLayers];
  u32 enabled, completed;  // masks of layers
  u32 colour;              // behind all layers, as 0x00RRGGBB
  u32 reserved;
  u32 rotation[kSwapLayers];
  u16 edges[8];
  u32 intent;
  u32 refresh_mode, refresh_value;
  u32 region_counts[kSwapLayers];
  Rectangle regions[kSwapLayers][4];
  u8 reserved2[122];
  u8 keeps_on_screen, is_change, time_is_relative;
  u8 reserved3[20];
  u8 is_droppable, has_parameters, goes_first, wants_no_report, is_immediate;
  u8 change_markers[4];
  u8 reserved4[46];
};
static_assert(offsetof(GXVSwap, source) == 0x64 && offsetof(GXVSwap, enabled) == 0x104);
static_assert(offsetof(GXVSwap, regions) == 0x150 && offsetof(GXVSwap, keeps_on_screen) == 0x2CA);
static_assert(offsetof(GXVSwap, is_droppable) == 0x2E1 && sizeof(GXVSwap) == 792);

struct [[gnu::packed]] ClientContext {
  u64 value;
  u8 reserved[5];
  u8 has_extra;
  u8 reserved2[2];
};
static_assert(sizeof(ClientContext) == 16);

struct [[gnu::packed]] SwapInfoBlobV2 {
  u8 frame_record[68];
  u32 counters[11];
  u8 reserved[84];
  u32 blend_counter, configuration_counter;
  u8 is_valid;
  u8 reserved2[3];
};
static_assert(sizeof(SwapInfoBlobV2) == 208);

struct [[gnu::packed]] SwapDone {
  u32 swap_id;
  u8 is_shown;
  u64 completion_value;
  u8 has_completion_value;
  u8 reserved[8];
  u8 is_idle_cache;
  SwapInfoBlobV2 infos[8];
  u32 info_count;
  u8 reserved2;
};
static_assert(sizeof(SwapDone) == 1692);
