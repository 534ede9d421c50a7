// The order in which others see what this core does to memory.
#pragma once

// Devices, the host and other processors see the accesses before this first. The compiler's fences are for the threads of
// this core: they order nothing for whoever does not share its caches.
#ifdef __aarch64__
inline void order_memory() { asm volatile("dmb sy" ::: "memory"); }
#else
inline void order_memory() { __atomic_thread_fence(__ATOMIC_SEQ_CST); }
#endif
