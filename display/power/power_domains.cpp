#include "display/power/power_domains.h"

#include <algorithm>
#include <cstdarg>

#include "kernel/assert.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/host/syslog.h"
#include "kernel/module_name.h"

constinit u32 ksqpmgr_log_level = 2;

namespace {
constexpr u32 kInformationLogLevel = 3, kDetailsLogLevel = 4;

constinit PowerNode domains[8] = {
    {.id = 77, .parent = 0},
    {.id = 79, .parent = 77, .flags = kAuxiliaryPower},
    {.id = 80, .parent = 79, .flags = kAuxiliaryPower},
    {.id = 81, .parent = 80, .flags = kAuxiliaryPower},
    {.id = 78, .parent = 77},
    {.id = 123, .parent = 81, .flags = kVirtualDomain},
    {.id = 124, .parent = 78, .flags = kVirtualDomain},
};

// Converts a device number to the domain number that appears in logs.
constexpr u32 to_logged_domain_number(u32 id) { return id ? id - 73 : 0; }

[[gnu::format(printf, 2, 3)]] void log(u32 level, const char* format, ...) {
  if (ksqpmgr_log_level < level) return;
  std::va_list arguments;
  va_start(arguments, format);
  ignore(_ksq_vsyslog(level, "pmgr", 0, format, arguments));
  va_end(arguments);
}

PowerNode& find_domain(u32 id, const char* message, u32 line = __builtin_LINE()) {
  PowerNode* const domain = _ksq_pmgr_find_node(id);
  if (!domain) KSQ_abort(message, "pmgr", line, id);
  return *domain;
}
PowerNode& device(u32 id) { return find_domain(id, "%s:%d Unknown device[%d]"); }
PowerNode& parent(u32 id) { return find_domain(id, "%s:%d node for parent_id[%d] not found"); }

u32 current_power_level(const PowerNode& domain) {
  u32 level = KSQ_DEVICE_UNKNOWN;
  ksqpmgr_get_manual_ps_reg(domain.id, &level, domain.flags);
  return level;
}

// Reads the registers, because `users` does not count domains that are still on from the image's previous run. The
// hardware may still use them.
bool has_child_that_is_on(const PowerNode& domain) {
  return std::ranges::any_of(domains, [&](const PowerNode& child) {
    return child.parent == domain.id && !(child.flags & kVirtualDomain) &&
           current_power_level(child) != KSQ_DEVICE_OFF;
  });
}

void release_domain(PowerNode& domain) {
  if (domain.users && --domain.users == 0 && !has_child_that_is_on(domain))
    ksqpmgr_set_ps_reg(domain.id, KSQ_DEVICE_OFF, domain.flags);
}
}  // namespace

PowerNode* _ksq_pmgr_find_node(u32 id) {
  const auto found = std::ranges::find(domains, id, &PowerNode::id);
  return id && found != std::ranges::end(domains) ? found : nullptr;
}

// Reads the requested state of a domain from its register. Virtual domains have no register, so `level` stays
// unchanged.
void ksqpmgr_get_manual_ps_reg(u32 id, u32* level, u32 flags) {
  if (flags & kVirtualDomain) {
    log(kDetailsLogLevel, "%s  Virtual device=%d, dev_flags=0x%X", __func__, to_logged_domain_number(id),
        flags);
    return;
  }
  u32 code;
  if (KSQ_dev_pmgr.get<&PowerDevice::power_state, 0, 3>(id, &code) != KSQ_ST_OK) return;
  switch (code) {
    case kPowerOff: *level = KSQ_DEVICE_OFF; break;
    case kPowerGated: *level = KSQ_DEVICE_CLOCK_GATED; break;
    case kPowerOn: *level = KSQ_DEVICE_ON; break;
    default: *level = KSQ_DEVICE_UNKNOWN; break;
  }
}

void ksqpmgr_set_ps_reg(u32 id, u32 level, u32 flags) {
  if (flags & kVirtualDomain) {
    log(kDetailsLogLevel, "%s  Virtual device=%d, dev_flags=0x%X", __func__, to_logged_domain_number(id),
        flags);
    return;
  }
  log(kInformationLogLevel, "%s  device=%d, ps_level=0x%X, dev_flags=0x%X", __func__,
      to_logged_domain_number(id), level, flags);
  const auto set_auxiliary = [&](u32 value) {
    if (flags & kAuxiliaryPower) KSQ_require(KSQ_dev_pmgr.set<&PowerDevice::auxiliary, 28, 29>(id, value));
  };
  KSQ_require(_ksq_pmgr_set_ps_bit28(id, false));
  if (level == KSQ_DEVICE_OFF) set_auxiliary(3);
  KSQ_require(_ksq_pmgr_set_target_state(id, level));
  if (level != KSQ_DEVICE_OFF) set_auxiliary(0);
  if (level == KSQ_DEVICE_ON && !(flags & kNoRetention)) KSQ_require(_ksq_pmgr_set_ps_bit28(id, true));
}

void ksqpmgr_enable_parent(u32 id) {
  PowerNode& domain = parent(id);
  log(kDetailsLogLevel,
      domain.parent ? "%s  parent's[%d] parent=%d" : "%s  ROOT Parent reached. parent's[%d] parent=%d",
      __func__, to_logged_domain_number(id), to_logged_domain_number(domain.parent));
  if (domain.parent) ksqpmgr_enable_parent(domain.parent);
  ksqpmgr_set_ps_reg(id, KSQ_DEVICE_ON, domain.flags);
  ++domain.users;
  log(kDetailsLogLevel, "%s  parent_id=%d, parent_node->ref_count=%d", __func__, to_logged_domain_number(id),
      domain.users);
}

void KSQPMGR_enable_device(u32 id) {
  log(kInformationLogLevel, "%s  device_id=%d, targetPSLevel=%d", __func__, to_logged_domain_number(id),
      KSQ_DEVICE_ON);
  PowerNode& domain = device(id);
  const u32 level = current_power_level(domain);
  log(kDetailsLogLevel, "%s  device_id=%d, curr_ps_level=%x", __func__, to_logged_domain_number(id), level);
  if (domain.is_user || (!domain.users && level == KSQ_DEVICE_ON)) return;
  log(kDetailsLogLevel, "%s  device_id=%d, parent_id=%d", __func__, to_logged_domain_number(id),
      to_logged_domain_number(domain.parent));
  if (domain.parent) ksqpmgr_enable_parent(domain.parent);
  ksqpmgr_set_ps_reg(id, KSQ_DEVICE_ON, domain.flags);
  ++domain.users;
  domain.is_user = true;
}

void KSQPMGR_disable_device(u32 id) {
  log(kInformationLogLevel, "%s  device_id=%d", __func__, to_logged_domain_number(id));
  PowerNode& domain = device(id);
  if (!domain.is_user || current_power_level(domain) == KSQ_DEVICE_OFF) return;
  domain.is_user = false;
  release_domain(domain);
  for (u32 above = domain.parent; above;) {
    PowerNode& next = parent(above);
    release_domain(next);
    log(kDetailsLogLevel, "ksqpmgr_disable_parent  parent_id=%d, parent_node->ref_count=%d",
        to_logged_domain_number(above), next.users);
    above = next.parent;
  }
}

u32 KSQPMGR_get_powerstate(u32 id) {
  const PowerNode& domain = device(id);
  u32 level = KSQ_DEVICE_UNKNOWN;
  if (!(domain.flags & kVirtualDomain)) ignore(KSQ_dev_pmgr.get_state(id, &level));
  const bool is_told_by_users = !domain.users || domain.flags & kVirtualDomain;
  u32 mode;
  if (is_told_by_users)
    mode = domain.users ? kPowerOn : kPowerOff;
  else
    mode = level == KSQ_DEVICE_ON ? kPowerOn : kPowerGated;
  log(kDetailsLogLevel, "%s  device_id=%d, devMode=%x", __func__, to_logged_domain_number(id), mode);
  return mode;
}
