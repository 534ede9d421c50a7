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

void count_one_more(Account& account, u32 tag) {
  account.tag = tag;
  if (++account.alive > account.most) account.most = account.alive;
}
void count_one_less(Account& account, u32 tag) {
  if (!account.tag) KSQ_abort("RefCounted: decrementing type never incremented '%s'", CodeText(tag).text);
  if (!account.alive) KSQ_abort("RefCounted: records count undeflow for type '%s'", CodeText(tag).text);
  --account.alive;
}
}  // namespace

void RefCounted::track_type(u32 tag, bool increment) {
  const LockGuard guard(accounts_lock);
  for (Account& account : accounts)
    if (account.tag == tag || !account.tag)
      return increment ? count_one_more(account, tag) : count_one_less(account, tag);
  KSQ_abort("RefCounted: records overflow");
}
