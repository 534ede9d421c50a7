#include "display/power/power_gates.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/power/pmgr_service.h"
#include "display/registry/config.h"
#include "kit/services/watched_service.h"

namespace {
constinit WatchedService<PMGRService> power_manager;

IoStatus missing(const char* key, const char* what = "missing") {
  log_error("GXV: %s EDT entry %s - cannot control power from PYX!\n", key, what);
  return IoStatus::error;
}

IoStatus set_gate_list_mode(PMGRService& manager, u32 mode) {
  char count_key[kPowerGateKeySize], list_key[kPowerGateKeySize];
  power_gate_key(1, count_key);
  power_gate_key(0, list_key);
  u32 count = 0;
  if (!read_config_u32_array(count_key, {&count, 1})) return missing(count_key);
  if (!count) {
    log_error("GXV: 0 nodes found for %s\n", count_key);
    return IoStatus::error;
  }
  const std::vector<u8> list = read_config_data(list_key);
  if (list.size() / sizeof(u32) < count) return missing(list_key, "missing / node_count mismatch");
  std::vector<u32> nodes(count);
  read_config_u32_array(list_key, nodes);
  for (const u32 node : nodes)
    if (const IoStatus status = manager.pmgrSetPowerState(node, mode); status != IoStatus::ok) {
      log_error("GXV: Error setting PS to %d for node 0x%x!\n", mode, node);
      return status;
    }
  return IoStatus::ok;
}

bool has_split_power_node() {
  u32 is_split = 0;
  read_config_u32_array("power-node-split", {&is_split, 1});
  return is_split != 0;
}

std::optional<u32> find_shared_power_gate_node() {
  const auto node = find_device_of_this_display("power-gates");
  if (!node) ignore(missing("power-gates"));
  return node;
}

IoStatus set_shared_gate_mode(PMGRService& manager, u32 mode) {
  const auto node = find_shared_power_gate_node();
  return node ? manager.pmgrSetPowerState(*node, mode) : IoStatus::error;
}

std::optional<u32> find_separate_power_gate_node() {
  const char* const key =
      PYXExpert::instance()->isExternalRole() ? "power-gates-stg2-dispext" : "power-gates-stg2-disp";
  u32 node = 0;
  if (read_config_u32_array(key, {&node, 1})) return node;
  ignore(missing(key));
  return std::nullopt;
}

Ref<PMGRService> find_power_manager() {
  auto manager = power_manager.get();
  if (!manager) log_error("GXV: PMGR Service not matched - cannot control power from PYX!\n");
  return manager;
}
}  // namespace

void register_power_manager_callback() {
  log_error("GXV: addNotification( PMGRService, Publish )\n");
  power_manager.watch([] { log_error("GXV: PMGRService published\n"); });
}

std::optional<u32> find_device_of_this_display(const char* list_key) {
  const PYXExpert& expert = *PYXExpert::instance();
  const u32 index = expert.isExternalRole() ? std::max(expert.getRoleIndex(), 1u) : 0;
  u32 devices[2] = {};
  const u32 count = read_config_u32_array(list_key, devices);
  return index < count ? std::optional(devices[index]) : std::nullopt;
}

void power_gate_key(u32 kind, char (&key)[kPowerGateKeySize]) {
  constexpr const char* kKinds[] = {"", "len-", "stg2-"};
  if (kind >= std::size(kKinds)) return;
  const PYXExpert& expert = *PYXExpert::instance();
  const u32 index = expert.getRoleIndex();
  std::snprintf(key, sizeof key, "power-gates-%s%s%u", kKinds[kind],
                expert.isExternalRole() ? "dispext" : "disp", index ? index - 1 : 0);
}

IoStatus set_display_power_gates(bool on) {
  const auto manager = find_power_manager();
  if (!manager) return IoStatus::not_ready;
  const u32 mode = on ? kPowerOn : kPowerOff;
  return has_split_power_node() ? set_gate_list_mode(*manager, mode) : set_shared_gate_mode(*manager, mode);
}

// Returns whether the display had power when this image started. If the configuration contains no power domain for the
// display, returns false if "power-node-split" is set (power_gates.h), and true otherwise.
bool was_display_powered_at_start() {
  const auto manager = find_power_manager();
  if (!manager) return true;
  const bool is_in_list = has_split_power_node();
  const auto node = is_in_list ? find_separate_power_gate_node() : find_shared_power_gate_node();
  if (!node) return !is_in_list;
  u32 mode = kPowerOff;
  return manager->pmgrGetPowerState(*node, &mode) == IoStatus::ok && mode == kPowerOn;
}
