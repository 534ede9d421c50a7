#include "kit/objects/counted.h"

#include "kit/log.h"

void ReferenceCounted::end(u32 reference_count) {
  ZLK_ASSERT(reference_count != 0, "reference_count != 0", "RefCounted: reference count underflow");
  update_instance_count(false);
  delete this;
}
