#include "display/library/ref_counted.h"

#include "display/library/code_text.h"
#include "kernel/crash.h"
#include "kernel/scheduler/lock.h"

namespace {
struct Account {
  u32 tag;  // 0: unused
  u32 alive, most;
};
// The number of objects of each type, in the order in which the types first appeared. Protected by `accounts_lock`.
Account accounts[RefCounted::kTypes];
constinit _ksq_lock accounts_lock;

void count_one_more(Account& count_instance, u32 tag) {
  count_instance.tag = tag;
  if (++count_instance.alive > count_instance.most) count_instance.most = count_instance.alive;
}
void count_one_less(Account& count_instance, u32 tag) {
  if (!count_instance.tag)
    KSQ_abort("RefCounted: decrementing type never incremented '%s'", CodeText(tag).text);
  if (!count_instance.alive)
    KSQ_abort("RefCounted: records count undeflow for type '%s'", CodeText(tag).text);
  --count_instance.alive;
}
}  // namespace

void RefCounted::track_type(u32 tag, bool increment) {
  const LockGuard guard(accounts_lock);
  for (Account& count_instance : accounts)
    if (count_instance.tag == tag || !count_instance.tag)
      return increment ? count_one_more(count_instance, tag) : count_one_less(count_instance, tag);
  KSQ_abort("RefCounted: records overflow");
}
