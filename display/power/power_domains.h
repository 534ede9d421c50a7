// The power domains of the display. They form a tree: while a domain is on, all domains above it stay on. Only one
// thread at a time may call these functions (see pmgr_service.h).
#pragma once
#include "common/types.h"

enum PowerDomainFlag : u32 {
  kVirtualDomain = 0x10,      // has no registers, only a position in the tree
  kNoRetention = 0x10000,     // switching the domain on does not set bit 28 of its power state
  kAuxiliaryPower = 0x20000,  // sets the domain's auxiliary bits while the domain is off
};

struct PowerNode {
  u8 id, parent;  // device numbers in the power manager; parent 0: the domain has no parent
  u8 users;       // number of child domains that are on, plus 1 if this domain was switched on itself
  bool is_user;   // whether this domain was switched on itself
  u32 flags;
};
static_assert(sizeof(PowerNode) == 8);

// The power states that services request.
enum PowerMode : u32 { kPowerOff = 0, kPowerGated = 4, kPowerOn = 15 };

extern u32 ksqpmgr_log_level;

PowerNode* _ksq_pmgr_find_node(u32 id);  // returns null if there is no such domain
void ksqpmgr_get_manual_ps_reg(u32 id, u32* level, u32 flags);
void ksqpmgr_set_ps_reg(u32 id, u32 level, u32 flags);
void ksqpmgr_enable_parent(u32 id);

// The following functions stop the image if the domain is unknown.
void KSQPMGR_enable_device(u32 id);
void KSQPMGR_disable_device(u32 id);
u32 KSQPMGR_get_powerstate(u32 id);
