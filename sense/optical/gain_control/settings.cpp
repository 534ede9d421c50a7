#include "sense/optical/gain_control/settings.h"

#include <algorithm>
#include <limits>
#include <span>

AgcSettings agc_host_settings[64];
AgcHostSlot agc_host_slots[64];
u8 agc_host_slot_count;

namespace {
constexpr float kNever = std::numeric_limits<float>::infinity();

// Neutral ones: as much light as the photodiodes bear, at the algorithm's own rate.
constexpr AgcSettings tuned(u8 rate_class) {
  return {.state = kAgcTuned,
          .current = 43,
          .least_gain = 7,
          .highest_gain = 3,
          .dark_limit = 70,
          .light_limit = 70,
          .rate_classes = static_cast<u8>(1 << rate_class),
          .photodiode_limit = 0,
          .noise_limits = {kNever, kNever, kNever, kNever},
          .second_noise_limits = {kNever, kNever, kNever, kNever}};
}
constexpr AgcSettings kAt8 = tuned(0), kAt64 = tuned(3), kAt256 = tuned(5);

constexpr u8 kWrist[] = {92, 94}, kGreen[] = {4, 5, 9, 10, 14, 15, 16, 19}, kSkin[] = {89, 91},
             kColours[] = {20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35,
                           36, 37, 38, 39, 40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51},
             kLightCheck[] = {96, 97, 98, 99, 100, 101, 102, 103};

constexpr struct {
  u8 client, priority;
  std::span<const u8> keys;
  const AgcSettings& settings;
} kClients[] = {{0, 1, kWrist, kAt8},      {1, 2, kGreen, kAt256},    {3, 1, kGreen, kAt256},
                {4, 1, kGreen, kAt256},    {5, 1, kColours, kAt256},  {6, 1, kLightCheck, kAt8},
                {8, 1, kSkin, kAt8},       {9, 10, kGreen, kAt256},   {10, 250, kGreen, kAt64},
                {24, 240, kGreen, kAt256}, {25, 240, kGreen, kAt256}, {27, 240, kColours, kAt256}};

const AgcSettings* host_settings(u32 key) {
  const auto slots = std::span(agc_host_slots).first(agc_host_slot_count);
  const auto slot = std::ranges::find(slots, key, &AgcHostSlot::key);
  return slot == slots.end() ? nullptr : &agc_host_settings[slot->settings];
}
}  // namespace

u32 agc_client_priority(u32 client) {
  if (client == kAgcHostClient) return 0;
  const auto found = std::ranges::find(kClients, client, [](const auto& row) { return row.client; });
  return found == std::end(kClients) ? 255 : found->priority;
}

const AgcSettings* agc_client_settings(u32 client, u32 key) {
  if (client == kAgcHostClient) return host_settings(key);
  const auto found = std::ranges::find(kClients, client, [](const auto& row) { return row.client; });
  if (found == std::end(kClients) || std::ranges::find(found->keys, key) == found->keys.end()) return nullptr;
  return &found->settings;
}

u64 agc_client_key(u32 client, u32 shared_rate) {
  constexpr struct {
    u8 client;
    u64 at_64, otherwise;
  } kKeys[] = {{0, 0x2'0001'0000'0002, 0x2'0001'0000'0002},
               {1, 0x4'0004'0000'0004, 0x10'0010'0000'0010},
               {3, 0x4'0004'0000'0008, 0x10'0010'0000'0020},
               {4, 0x4'0004'0000'0008, 0x10'0010'0000'0020},
               {5, 0x80'0080'0000'0340, 0x80'0080'0000'0380},
               {8, 0x20'0000'4001, 0x20'0000'4001},
               {9, 0x10'0000'0010, 0x10'0000'0010},
               {10, 0x4'0000'0004, 0x4'0000'0004},
               {23, 0x40'0040'0000'4001, 0x40'0040'0000'4001},
               {24, 0x8000, 0x8000},
               {25, 0x1'0000, 0x2'0000},
               {26, 0x8'0000, 0x8'0000},
               {27, 0x100'0100'0004'0000, 0x100'0100'0010'0000}};
  const auto found = std::ranges::find(kKeys, client, [](const auto& row) { return row.client; });
  if (found == std::end(kKeys)) return 0;
  return shared_rate == 64 ? found->at_64 : found->otherwise;
}

void agc_test_config(u8 state, u8 gain, u8 value, u8 rate_class, AgcSettings* settings) {
  *settings = {.state = state,
               .current = value,
               .least_gain = gain,
               .highest_gain = gain,
               .dark_limit = value,
               .light_limit = value,
               .rate_classes = static_cast<u8>(1 << rate_class),
               .photodiode_limit = 0,
               .noise_limits = {},
               .second_noise_limits = {}};
}
