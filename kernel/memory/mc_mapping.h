// What a memory cookie stands for, and how its memory changes hands on this core.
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
    Bit32<30> assumed;  // by the firmware; then its pages are accessible
    Bit32<31> remote;   // the pages are the cookie's own, in the region of host-shared memory
  };

  u64 vaddr;  // 0: the record is free
  u64 pages;
  u64 remote_address;  // physical, as the host knows it
  u64 psize;           // bytes
  Flags flags;
  u32 attributes;  // while the firmware owns the memory

  void* address() const { return reinterpret_cast<void*>(vaddr); }
};

u32 mc_attributes(_ksq_mc_mapping::Flags flags);  // 0 for a type or access that does not exist
void mc_grant_access(const _ksq_mc_mapping& mapping, u32 attributes);
void mc_revoke_access(const _ksq_mc_mapping& mapping);
void mc_watch_host_power();  // the transient window follows the host's power state
