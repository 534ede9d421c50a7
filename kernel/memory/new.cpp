// Functions that the C++ language and library need. Failed allocations stop the image instead of throwing an exception.
// Callers that can handle a failure use std::nothrow. An image may define its own allocation functions.
#include <new>
#include <stdexcept>

#include "kernel/crash.h"
#include "kernel/memory/malloc.h"

[[gnu::weak]] void* operator new(std::size_t size) {
  void* const block = malloc(size);
  if (!block) KSQ_abort("CXXnew:%zu", size);
  return block;
}

[[gnu::weak]] void* operator new[](std::size_t size) {
  void* const block = malloc(size);
  if (!block) KSQ_abort("CXXnew[]:%zu", size);
  return block;
}

[[gnu::weak]] void* operator new(std::size_t size, std::align_val_t alignment) {
  void* const block = aligned_alloc(static_cast<std::size_t>(alignment), size);
  if (!block) KSQ_abort("CXXnew:%zu", size);
  return block;
}

[[gnu::weak]] void* operator new[](std::size_t size, std::align_val_t alignment) {
  return operator new(size, alignment);
}

[[gnu::weak]] void* operator new[](std::size_t size, const std::nothrow_t&) noexcept { return malloc(size); }

[[gnu::weak]] void operator delete(void* block) noexcept { free(block); }
[[gnu::weak]] void operator delete[](void* block) noexcept { free(block); }
[[gnu::weak]] void operator delete(void* block, std::size_t) noexcept { operator delete(block); }
[[gnu::weak]] void operator delete[](void* block, std::size_t) noexcept { operator delete[](block); }
[[gnu::weak]] void operator delete(void* block, std::align_val_t) noexcept { operator delete(block); }
[[gnu::weak]] void operator delete[](void* block, std::align_val_t) noexcept { operator delete[](block); }
[[gnu::weak]] void operator delete(void* block, std::size_t, std::align_val_t) noexcept {
  operator delete(block);
}
[[gnu::weak]] void operator delete[](void* block, std::size_t, std::align_val_t) noexcept {
  operator delete[](block);
}

extern "C" void __cxa_pure_virtual() { KSQ_abort("CXXPureVirt"); }

// Static objects are never destroyed, since an image does not end.
extern "C" int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }

namespace std {
const nothrow_t nothrow{};

// Called by the library's containers and functions.
void __throw_bad_alloc() { KSQ_abort("CXXnew"); }
void __throw_bad_array_new_length() { KSQ_abort("CXXnew[]"); }
void __throw_bad_function_call() { KSQ_abort("CXXEmptyFunction"); }
void __throw_length_error(const char* where) { KSQ_abort("CXXLength:%s", where); }
void __throw_logic_error(const char* what) { KSQ_abort("CXXLogic:%s", what); }
void __throw_out_of_range(const char* where) { KSQ_abort("CXXRange:%s", where); }
void __throw_out_of_range_fmt(const char* format, ...) { KSQ_abort("CXXRange:%s", format); }
}  // namespace std
