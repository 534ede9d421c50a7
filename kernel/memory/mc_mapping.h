// The record of a memory cookie, which represents memory shared with the host (mc.h), and the functions that give or
// revoke the core's access to this memory.
#pragma once
#include "common/fields.h"
#include "kernel/memory/mc.h"

struct _ksq_mc_mapping {
  union Flags {
    u32 word = 0;
    Field32<0, 7> type;
    Bit32<8> read_only;
    Bit32<9> transient;
    Field32<0, 9> type_and_access;
    Bit32<30> assumed;  // the firmware is the current owner, see KSQ_mc_assume, and can access the pages
    // 1: memory of the host, mapped by KSQ_mc_register_remote; 0: memory of the image. Both can change their owner.
    Bit32<31> remote;
  };

  u64 vaddr;  // 0: the record is free
  u64 pages;
  u64 remote_address;  // physical address for the host
  u64 psize;           // in bytes
  Flags flags;
  u32 attributes;  // mapping attributes while the firmware owns the memory

  void* address() const { return reinterpret_cast<void*>(vaddr); }
};

u32 mc_attributes(_ksq_mc_mapping::Flags flags);  // returns 0 if the type or the access is invalid
void mc_grant_access(const _ksq_mc_mapping& mapping, u32 attributes);
void mc_revoke_access(const _ksq_mc_mapping& mapping);
void mc_watch_host_power();  // keeps KSQ_MC_TRANSIENT memory cacheable while the host is awake
