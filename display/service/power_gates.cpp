#include "display/service/power_gates.h"

#include <cstdio>
#include <vector>

#include "display/expert/platform_expert.h"
#include "display/power/pmgr_service.h"
#include "display/service/config.h"
#include "kit/log.h"
#include "kit/services/watched_service.h"

namespace {
constinit WatchedService<PMGRService> power_manager;

IoStatus missing(const char* key, const char* what = "missing") {
  zlk_log(kLogErrors, "GXV: %s EDT entry %s - cannot control power from PYX!", key, what);
  return IoStatus::error;
}

IoStatus switch_list(PMGRService& manager, u32 mode) {
  char count_key[kPowerGateKeySize], list_key[kPowerGateKeySize];
  power_gate_key(1, count_key);
  power_gate_key(0, list_key);
  u32 count = 0;
  if (!read_config_u32_array(count_key, {&count, 1})) return missing(count_key);
  if (!count) {
    zlk_log(kLogErrors, "GXV: 0 nodes found for %s", count_key);
    return IoStatus::error;
  }
  const std::vector<u8> list = read_config_data(list_key);
  if (list.size() / sizeof(u32) != count) return missing(list_key, "missing / node_count mismatch");
  std::vector<u32> nodes(count);
  read_config_u32_array(list_key, nodes);
  for (const u32 node : nodes)
    if (const IoStatus status = manager.pmgrSetPowerState(node, mode); status != IoStatus::ok) {
      zlk_log(kLogErrors, "GXV: Error setting PS to %d for node 0x%x!", mode, node);
      return status;
    }
  return IoStatus::ok;
}

IoStatus switch_shared(PMGRService& manager, u32 mode) {
  const PYXExpert& expert = *PYXExpert::instance();
  const u32 index = !expert.isExternalRole() ? 0 : expert.getRoleIndex() ? expert.getRoleIndex() : 1;
  u32 nodes[2] = {};
  if (!read_config_u32_array("power-gates", std::span(nodes).first(expert.isExternalRole() ? 2 : 1)))
    return missing("power-gates");
  return index < std::size(nodes) ? manager.pmgrSetPowerState(nodes[index], mode) : IoStatus::error;
}
}  // namespace

void watch_power_manager() { power_manager.watch(); }

void power_gate_key(u32 kind, char (&key)[kPowerGateKeySize]) {
  constexpr const char* kKinds[] = {"", "len-", "stg2-"};
  if (kind >= std::size(kKinds)) return;
  const PYXExpert& expert = *PYXExpert::instance();
  const u32 index = expert.getRoleIndex();
  std::snprintf(key, sizeof key, "power-gates-%s%s%u", kKinds[kind],
                expert.isExternalRole() ? "dispext" : "disp", index ? index - 1 : 0);
}

IoStatus set_display_power_gates(bool on) {
  const auto manager = power_manager.get();
  if (!manager) {
    zlk_log(kLogErrors, "GXV: PMGR Service not matched - cannot control power from PYX!");
    return IoStatus::not_ready;
  }
  const u32 mode = on ? kPowerOn : kPowerOff;
  u32 is_split = 0;
  read_config_u32_array("power-node-split", {&is_split, 1});
  return is_split ? switch_list(*manager, mode) : switch_shared(*manager, mode);
}
