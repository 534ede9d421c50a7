#include "kit/work/shared_workloops.h"

#include "kernel/scheduler/lock.h"
#include "kit/log.h"

namespace {
constinit _ksq_lock lock;                // protects the next two variables
constinit Ref<ZLKDictionary> workloops;  // by label
constinit Ref<ZLKArray> known_definitions;

ZLKDictionary& shared_workloops() {
  if (!workloops) workloops = ZLKDictionary::create();
  return *workloops;
}

Ref<ZLKWorkloop> make_workloop(const ZLKDictionary& definition) {
  const auto* const label = _ZLKDynamicCast<ZLKString>(definition.getObject("label"));
  const auto* const priority = _ZLKDynamicCast<ZLKNumber>(definition.getObject("priority"));
  const auto* const stack_size = _ZLKDynamicCast<ZLKNumber>(definition.getObject("stacksize"));
  ZLK_ASSERT(priority, "nullptr != priority");
  ZLK_ASSERT(stack_size, "nullptr != stackSize");
  return ZLKWorkloop::create(label->getCStringNoCopy(), stack_size->getValue(),
                             static_cast<u8>(priority->getValue()));
}
}  // namespace

void register_shared_workloop(const char* label, Ref<ZLKWorkloop> workloop) {
  const LockGuard guard(lock);
  if (shared_workloops().getObject(label))
    zlk_log(kLogErrors, "Shared workloop replaced for label:%s", label);
  shared_workloops().setObject(label, workloop);
}

Ref<ZLKWorkloop> find_shared_workloop(const ZLKString& label) {
  const LockGuard guard(lock);
  if (auto* const found = _ZLKDynamicCast<ZLKWorkloop>(shared_workloops().findValue(label))) return found;
  if (!known_definitions) return nullptr;
  for (const auto& entry : *known_definitions) {
    const auto* const definition = _ZLKDynamicCast<ZLKDictionary>(entry.get());
    if (!definition) continue;
    Ref<ZLKString> defined = _ZLKDynamicCast<ZLKString>(definition->getObject("label"));
    ZLK_ASSERT(defined, "nullptr != label");
    if (!defined->isEqualTo(label)) continue;
    auto workloop = make_workloop(*definition);
    shared_workloops().setObject(defined, workloop);
    return workloop;
  }
  return nullptr;
}

void define_workloops(Ref<ZLKArray> definitions) {
  const LockGuard guard(lock);
  known_definitions = std::move(definitions);
}
