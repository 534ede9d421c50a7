// C11-style mutexes, condition variables, call_once and thread-specific storage. For threads only.
#pragma once
#include "kernel/scheduler/lock.h"

enum { mtx_plain = 1, mtx_timed = 2, mtx_recursive = 4 };  // a recursive mutex: mtx_plain | mtx_recursive
enum { thrd_success = 0, thrd_error = 3 };

struct mtx_t {
  static constexpr u32 kNonRecursive = 0xFFFFFFFF;
  _ksq_lock lock;
  u32 recursion = kNonRecursive;  // how many times the owner has locked a recursive mutex
};
struct cnd_t {
  u8 unused;  // threads wait on the address of the object
};
struct once_flag {
  u8 called = 0;
  mtx_t mutex;
};
using tss_t = u32;

int mtx_init(mtx_t* mutex, int type);
void _ksq_mtx_init_plain(mtx_t* mutex);
int mtx_lock(mtx_t* mutex);  // thrd_error also if the caller already holds a plain mutex
int mtx_unlock(mtx_t* mutex);
bool mtx_is_owner(const mtx_t* mutex);  // returns whether the caller holds the mutex

int cnd_init(cnd_t* condition);
void cnd_destroy(cnd_t* condition);
int cnd_wait(cnd_t* condition, mtx_t* mutex);
int cnd_signal(cnd_t* condition);
int cnd_broadcast(cnd_t* condition);

void call_once(once_flag* flag, void (*function)());

// Thread-specific storage with up to 16 keys. Each thread has its own values; the start-up context has none: setting
// one does nothing.
int tss_create(tss_t* key);
KSQ_status tss_set(tss_t key, void* value);  // KSQ_ST_NO_KEY if the key was never created
void* tss_get(tss_t key);
