#include "kit/objects/counted.h"

#include "kit/log.h"

void Counted::end(u32 holders) {
  ZLK_ASSERT(holders != 0, "reference_count != 0", "RefCounted: reference count underflow");
  account(false);
  delete this;
}
