// Orders this core's memory accesses for other observers.
#pragma once

// Lets devices, the host and other processors see all earlier accesses before all later ones. The compiler's fences
// only order accesses for threads on this core.
#ifdef __aarch64__
inline void memory_barrier() { asm volatile("dmb sy" ::: "memory"); }
#else
inline void memory_barrier() { __atomic_thread_fence(__ATOMIC_SEQ_CST); }
#endif
