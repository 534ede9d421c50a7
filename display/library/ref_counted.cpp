#include "display/library/ref_counted.h"

#include "display/library/four_cc_text.h"
#include "kernel/crash.h"
#include "kernel/scheduler/lock.h"

namespace {
struct TypeCount {
  u32 tag;  // 0: unused
  u32 alive, most;
};
// The number of objects of each type, in the order in which the types first appeared. Protected by `accounts_lock`.
TypeCount type_counts[RefCounted::kMaxTypes];
constinit _ksq_lock accounts_lock;

void increment_count(TypeCount& type_count, u32 tag) {
  type_count.tag = tag;
  if (++type_count.alive > type_count.most) type_count.most = type_count.alive;
}
void decrement_count(TypeCount& type_count, u32 tag) {
  if (!type_count.tag)
    KSQ_abort("RefCounted: decrementing type never incremented '%s'", FourCcText(tag).text);
  if (!type_count.alive) KSQ_abort("RefCounted: records count undeflow for type '%s'", FourCcText(tag).text);
  --type_count.alive;
}
}  // namespace

void RefCounted::track_type(u32 tag, bool increment) {
  const LockGuard guard(accounts_lock);
  for (TypeCount& type_count : type_counts)
    if (type_count.tag == tag || !type_count.tag) {
      increment ? increment_count(type_count, tag) : decrement_count(type_count, tag);
      return;
    }
  KSQ_abort("RefCounted: records overflow");
}
