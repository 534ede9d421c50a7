// The display's power domains. They form a tree: a domain that is turned on keeps all above it on. Called by one thread
// at a time, see pmgr_service.h.
#pragma once
#include "common/types.h"

enum PowerDomainFlag : u32 {
  kVirtualDomain = 0x10,      // it has no registers, only a place in the tree
  kNoRetention = 0x10000,     // leave bit 28 of the power state alone
  kAuxiliaryPower = 0x20000,  // set the auxiliary bits while it is off
};

struct PowerNode {
  u8 id, parent;  // devices of the power manager; parent 0: none
  u8 users;       // itself, if it was turned on, and what was turned on below it
  bool is_user;   // it was turned on itself
  u32 flags;
};
static_assert(sizeof(PowerNode) == 8);

// As services speak of them.
enum PowerMode : u32 { kPowerOff = 0, kPowerGated = 4, kPowerOn = 15 };

extern u32 ksqpmgr_log_level;

PowerNode* _ksq_pmgr_find_node(u32 id);  // null: there is none
void ksqpmgr_get_manual_ps_reg(u32 id, u32* level, u32 flags);
void ksqpmgr_set_ps_reg(u32 id, u32 level, u32 flags);
void ksqpmgr_enable_parent(u32 id);

// A domain that does not exist stops the image.
void KSQPMGR_enable_device(u32 id);
void KSQPMGR_disable_device(u32 id);
u32 KSQPMGR_get_powerstate(u32 id);
