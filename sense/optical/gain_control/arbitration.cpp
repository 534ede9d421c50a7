#include "sense/optical/gain_control/arbitration.h"

#include <algorithm>
#include <cmath>

#include "sense/optical/gain_control/model.h"

namespace {
AgcSampleSettings entries[kAgcSampleCodeCount];
u32 entry_count;
constexpr u32 kNoClient = kAgcClientCount;
u8 leading_clients[kAgcSampleCodeCount];  // the client whose settings each measurement uses

struct ClientSettings {
  u32 client;
  const AgcSettings* settings;
};
struct ClientSettingsList {
  ClientSettings list[kAgcClientCount];
  u32 count = 0;
  std::span<const ClientSettings> all() const { return std::span(list).first(count); }
};

ClientSettingsList settings_of_other_clients(u32 client, u32 active, u32 code) {
  ClientSettingsList users;
  for (u32 other = 0; other < kAgcClientCount; ++other) {
    if (other == client || !(active >> other & 1)) continue;
    const AgcSettings* const settings = agc_client_settings(other, code);
    if (settings) users.list[users.count++] = {other, settings};
  }
  return users;
}

u32 best_client_priority(const ClientSettingsList& users) {
  u32 best = 255;
  for (const ClientSettings& user : users.all()) best = std::min(best, agc_client_priority(user.client));
  return best;
}

bool can_merge(const ClientSettings& user) {
  const bool is_pimbo = user.client == kAgcFirstPimboClient || user.client == kAgcSecondPimboClient ||
                        user.client == kAgcThirdPimboClient;
  return user.settings->state == kAgcTuned || is_pimbo;
}

// Merges the settings of all users. Users that do not support the common rate are ignored.
void merge_settings(AgcSettings& to, const ClientSettingsList& users) {
  const AgcSettings own = to;
  u8 common = own.rate_classes;
  for (const ClientSettings& user : users.all()) {
    if (!can_merge(user)) continue;
    const AgcSettings& other = *user.settings;
    if (agc_gain_from_code(other.min_gain) > agc_gain_from_code(to.min_gain)) to.min_gain = other.min_gain;
    if (agc_gain_from_code(other.max_gain) < agc_gain_from_code(to.max_gain)) to.max_gain = other.max_gain;
    to.dark_limit = std::min(to.dark_limit, other.dark_limit);
    to.light_limit = std::min(to.light_limit, other.light_limit);
    common &= other.rate_classes;
    to.photodiode_limit = std::trunc(std::max(float{to.photodiode_limit}, float{other.photodiode_limit}));
  }
  if (common) to.rate_classes = common;
  constexpr u32 kNoiseLimitCount = sizeof to.noise_limits / sizeof(float);
  u32 place = 0;
  for (u32 rate_class = 0; rate_class < 8 && place < kNoiseLimitCount; ++rate_class) {
    if (!(to.rate_classes >> rate_class & 1)) continue;
    float first = noise_limit(own, rate_class), second = daylight_limit(own, rate_class);
    for (const ClientSettings& user : users.all()) {
      if (!can_merge(user) || !(user.settings->rate_classes >> rate_class & 1)) continue;
      first = std::max(first, noise_limit(*user.settings, rate_class));
      second = std::max(second, daylight_limit(*user.settings, rate_class));
    }
    to.noise_limits[place] = first;
    to.daylight_limits[place++] = second;
  }
}

// The client with the lowest priority number determines the settings of a measurement, and the algorithms of the other
// clients use them. Among clients with equal priorities, it is the one that joined first. When it leaves, the
// measurement is adjusted for the next one; otherwise, its LED could stay at a current that only the first client
// needed.
void arbitrate_sample_settings(u32 client, u32 mode, u32 active, u32 code, u32 green_priority) {
  const AgcSettings* own = agc_client_settings(client, code);
  if (!own && client == kAgcHostClient && leading_clients[code] == client) {
    // The host no longer lists this sample, which still uses the host's settings.
    static constexpr AgcSettings kNone{};
    own = &kNone;
    mode = kClientLeft;
  }
  if (!own) return;
  const ClientSettingsList others = settings_of_other_clients(client, active, code);
  const auto priority = [](const ClientSettings& user) { return agc_client_priority(user.client); };
  ClientSettings leader{client, own};
  const u32 best = others.count ? best_client_priority(others) : ~0u, rank = priority(leader);
  const bool replaces_equal_client =
      mode == kClientReenabled || (mode == kClientLeft && leading_clients[code] == client);
  if (best < rank || (best == rank && !replaces_equal_client)) return;
  if (others.count && mode == kClientLeft) leader = *std::ranges::min_element(others.all(), {}, priority);
  AgcSettings settings = *leader.settings;
  const bool is_unused = !others.count && mode == kClientLeft;
  if (is_unused) settings.state = settings.current = settings.min_gain = settings.max_gain = 0;
  const bool was_tuned = settings.state == kAgcTuned;
  const bool adopts_rate =
      te_quolla_get_optical_led_wl(code / 4) == kGreenLight && green_priority < priority(leader);
  if (adopts_rate && settings.state >= kAgcTuned && settings.state <= kAgcMerged)
    settings.state = static_cast<u8>(settings.state + kAgcTunedAtRateOfOtherClient - kAgcTuned);
  const bool merges = mode != kClientIgnoresOthers && (mode == kClientLeft || client != kAgcHostClient);
  if (was_tuned && merges && others.count) merge_settings(settings, others);
  leading_clients[code] = static_cast<u8>(is_unused ? kNoClient : leader.client);
  entries[entry_count++] = {static_cast<u16>(code), settings};
}
}  // namespace

void agc_arbitrate(u32 client, u32 mode, u32 active) {
  u32 green_priority = 255;
  for (u32 code = 0; code < kAgcSampleCodeCount; ++code)
    if (te_quolla_get_optical_led_wl(code / 4) == kGreenLight)
      green_priority =
          std::min(green_priority, best_client_priority(settings_of_other_clients(client, active, code)));
  entry_count = 0;
  for (u32 code = 0; code < kAgcSampleCodeCount; ++code)
    arbitrate_sample_settings(client, mode, active, code, green_priority);
}

std::span<const AgcSampleSettings> agc_arbitrated_settings() { return std::span(entries).first(entry_count); }
