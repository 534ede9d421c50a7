// The kernel's build options. Each image links one of these builds.
#pragma once
#include "common/types.h"

#ifndef KSQ_DEBUG
#define KSQ_DEBUG 1
#endif
#ifndef KSQ_PAGE_SIZE
#define KSQ_PAGE_SIZE 4096
#endif

constexpr bool kDebug = KSQ_DEBUG;  // true: assertions with texts; false: only checks with short tags
constexpr u64 kPageSize = KSQ_PAGE_SIZE;
constexpr unsigned kPageShift = kPageSize == 16384 ? 14 : 12;
static_assert(kPageSize == u64{1} << kPageShift);
