#include "sense/optical/gain_control/settings.h"

#include <algorithm>
#include <span>

#include "sense/optical/gain_control/generation.h"

AgcSettings agc_host_settings[64];
AgcHostMeasurementSlot agc_host_slots[64];
u8 agc_host_slot_count;

namespace {
const AgcSettings* host_settings(u32 code) {
  const auto slots = std::span(agc_host_slots).first(agc_host_slot_count);
  const auto slot = std::ranges::find(slots, code, &AgcHostMeasurementSlot::code);
  return slot == slots.end() ? nullptr : &agc_host_settings[slot->settings];
}

const AgcClientInfo* find(u32 client) {
  const auto clients = kAgcHardwareTraits.clients;
  const auto found = std::ranges::find(clients, client, &AgcClientInfo::client);
  return found == clients.end() ? nullptr : &*found;
}
}  // namespace

u32 agc_client_priority(u32 client) {
  constexpr u32 kNone = 255;
  if (client == kAgcHostClient) return 0;
  const AgcClientInfo* const found = find(client);
  return found ? found->priority : kNone;
}

const AgcSettings* agc_client_settings(u32 client, u32 code) {
  if (client == kAgcHostClient) return host_settings(code);
  const AgcClientInfo* const found = find(client);
  return found && std::ranges::find(found->sample_codes, code) != found->sample_codes.end() ? &found->settings
                                                                                            : nullptr;
}

bool agc_client_uses_measurement(u32 client, u32 measurement) {
  constexpr u32 kPhotodiodes = 4;
  for (u32 photodiode = 0; photodiode < kPhotodiodes; ++photodiode)
    if (agc_client_settings(client, kPhotodiodes * measurement + photodiode)) return true;
  return false;
}

void agc_test_config(u8 state, u8 current, u8 gain, u8 rate_class, AgcSettings* settings) {
  *settings = {.state = state,
               .current = current,
               .min_gain = gain,
               .max_gain = gain,
               .dark_limit = 0,
               .light_limit = 0,
               .rate_classes = static_cast<u8>(1 << rate_class),
               .photodiode_limit = 0,
               .noise_limits = {},
               .daylight_limits = {}};
}
