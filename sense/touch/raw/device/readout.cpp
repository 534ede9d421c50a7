#include "sense/touch/raw/device/readout.h"

#include <algorithm>
#include <optional>

#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/raw/device/capture.h"
#include "sense/touch/raw/device/configuration.h"
#include "sense/touch/raw/device/controller_mode.h"
#include "sense/touch/raw/device/requests.h"
#include "sense/touch/raw/device/state.h"
#include "sense/touch/raw/glass/glass.h"

namespace {
ControllerRequest request;  // too large for the stack
u8 description_bytes[sizeof(GlassDescription) + kMaxNodes * sizeof(GlassNode)];
u32 description_size;

std::optional<TouchGrid> read_grid_description() {
  if (!request.get(0xDE) || request.data.size() > sizeof description_bytes) return std::nullopt;
  description_size = static_cast<u32>(request.data.size());
  std::ranges::copy(request.data, description_bytes);
  return parse_glass_description(glass_description());
}

template <std::size_t kSize>
using ByteTable = std::array<u8, kSize>;

template <std::size_t kSize>
std::optional<ByteTable<kSize>> read_table(u8 report) {
  ByteTable<kSize> table;
  if (!request.get(report) || request.data.size() < kSize) return std::nullopt;
  std::copy_n(request.data.begin(), kSize, table.begin());
  return table;
}

// Reads the table of channels. Older controllers only provide it with 32-bit entries.
std::optional<ByteTable<kChannelCount>> read_channels() {
  if (const auto channels = read_table<kChannelCount>(0x46)) return channels;
  const auto words = read_table<4 * kChannelCount>(0x47);
  if (!words) return std::nullopt;
  ByteTable<kChannelCount> channels;
  for (u32 i = 0; i < kChannelCount; ++i) channels[i] = (*words)[4 * i];
  return channels;
}

// Determines which node of the touch sensor each channel of the controller measures. The controller reports a line
// number for each channel and for each node; equal numbers belong together.
bool map_channels(std::span<u8, kChannelCount> nodes) {
  constexpr u8 kNone = 0xFF;
  const auto select = [](ControllerDataMode mode) {
    if (!request.set(0x4F, {static_cast<u8>(mode), 0})) return false;
    controller_data_mode = mode;
    return true;
  };
  if (!select(kChannelDataMode)) return false;
  const auto channels = read_channels();
  const auto channel_places = read_table<kChannelCount>(0x4C);
  if (!channels || !channel_places || !select(kPositionDataMode)) return false;
  const auto lines = read_table<kMaxNodes>(0x46);
  const auto node_places = read_table<kMaxNodes>(0x4C);
  if (!lines || !node_places) return false;
  std::ranges::fill(nodes, kNone);
  for (u32 i = 0; i < kChannelCount; ++i) {
    const auto line = std::ranges::find(*lines, (*channels)[i]);
    if (line == lines->end() || (*channel_places)[i] >= kChannelCount) continue;
    nodes[(*channel_places)[i]] = (*node_places)[static_cast<std::size_t>(line - lines->begin())];
  }
  return std::ranges::all_of(nodes, [](u8 node) { return node < kMaxNodes; });
}
}  // namespace

u16 controller_data_mode;

std::span<const u8> glass_description() { return std::span(description_bytes).first(description_size); }

GlassGeometry glass_geometry() {
  const TouchGrid& grid = touch_state.grid;
  return {grid.max_position.x - grid.min_position.x, grid.max_position.y - grid.min_position.y,
          grid.min_position, grid.max_position};
}

bool initialise_glass() {
  const ModeRecord mode = touch_settings.mode;
  reset_settings();
  std::ranges::copy(mode.rest, touch_settings.mode.rest);  // keeps the bytes that only the host uses
  reset_controller_mode();
  reset_test_settings();
  tulvo_trace_select = 0;
  touch_state.images.statistics.configuration = tulvo_cfg_status;
  const auto grid = read_grid_description();
  if (!grid || !map_channels(touch_state.parameters.channel_nodes)) return false;
  touch_state.grid = *grid;
  touch_state.reset();
  reset_capture();
  return true;
}
