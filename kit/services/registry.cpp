#include "kit/services/registry.h"

#include "kernel/threads/c11.h"
#include "kit/log.h"

namespace {
constinit _ksq_lock registry_lock;
// `registry_lock` protects these arrays. They are replaced, never modified.
constinit Ref<ZLKArray> services, notifications[2];
constinit Ref<ZLKRootService> root;  // never changes after it was set

template <typename Change>
void modify_array(Ref<ZLKArray>& array, Change change) {
  Ref<ZLKArray> old;  // declared before `lock`, so that the old array is destroyed without the lock
  const LockGuard lock(registry_lock);
  auto changed = array ? ZLKArray::withArray(*array) : ZLKArray::create();
  change(*changed);
  old = std::exchange(array, changed);
}

Ref<ZLKArray> snapshot(const Ref<ZLKArray>& array) {
  const LockGuard lock(registry_lock);
  return array ? array : ZLKArray::create();
}

void print_tree(char (&prefix)[64], std::size_t indent, const ZLKService& service) {
  const auto name = service.name();
  zlk_log(kLogServiceTree, "%s+-o %s:%p '%s' <state:0x%x retain:%d>", prefix, service.class_name(),
          static_cast<const void*>(&service), name->getCStringNoCopy(), service.state(),
          service.reference_count());
  const std::size_t deeper = indent + 2 < sizeof prefix ? indent + 2 : indent;
  for (std::size_t i = indent; i < deeper; ++i) prefix[i] = ' ';
  prefix[deeper] = 0;
  service.applyToRelations([&](const ZLKService& child) { print_tree(prefix, deeper, child); },
                           ZLKService::kChildren);
  prefix[indent] = 0;
}

ZLKDispatchQueue& create_queue_once(const char* name, Ref<ZLKDispatchQueue>& queue) {
  static constinit _ksq_lock lock;
  const LockGuard guard(lock);
  if (!queue) queue = make<ZLKDispatchQueue>(name);
  return *queue;
}
}  // namespace

void add_to_registry(ZLKService& service) {
  modify_array(services, [&](ZLKArray& all) {
    if (!all.containsObject(service)) all.setObject(&service);
  });
}

void remove_from_registry(ZLKService& service) {
  service.log_lifecycle("unregisterService");
  modify_array(services, [&](ZLKArray& all) { all.removeObject(service); });
}

Ref<ZLKArray> registered_services() { return snapshot(services); }

Ref<ZLKServiceNotification> addNotification(ZLKServiceNotification::Type type,
                                            ZLKServiceNotification::Handler handler) {
  const auto notification = make<ZLKServiceNotification>(type, std::move(handler));
  Ref<ZLKArray> registered;
  modify_array(notifications[type], [&](ZLKArray& all) {
    all.setObject(notification);
    registered = services;
  });
  if (type == ZLKServiceNotification::registered && registered)
    for (const auto& object : *registered) {
      ZLKService& service = static_cast<ZLKService&>(*object);
      if (!(service.state() & ZLKService::kInactive)) notification->invoke(service);
    }
  return notification;
}

void notify(ZLKServiceNotification::Type type, ZLKService& service) {
  const auto handlers = snapshot(notifications[type]);
  for (const auto& handler : *handlers) static_cast<ZLKServiceNotification&>(*handler).invoke(service);
}

void ZLKServiceNotification::invoke(ZLKService& service) {
  const Ref<ZLKServiceNotification> held(this);
  if (__atomic_load_n(&is_enabled_, __ATOMIC_ACQUIRE)) handler_(service);
}

void ZLKServiceNotification::remove() {
  if (__atomic_exchange_n(&is_enabled_, false, __ATOMIC_ACQ_REL))
    modify_array(notifications[type], [this](ZLKArray& all) { all.removeObject(*this); });
}

bool ZLKRootService::create(Ref<ZLKWorkloop> workloop) {
  ZLK_ASSERT(!root, "ZLKService::gRoot == __null", "gRoot");
  root = make<ZLKRootService>();
  ZLK_ASSERT(root->init(nullptr), "self && self->init()");
  root->setWorkloop(std::move(workloop));
  return root->start(nullptr);
}

bool ZLKRootService::start(ZLKService* provider) {
  ZLKService::start(provider);
  registerService();
  return true;
}

Ref<ZLKService> ZLKRootService::getRoot() { return root; }

ZLKDispatchQueue& getGlobalQueue() {
  static constinit Ref<ZLKDispatchQueue> queue;
  return create_queue_once("global", queue);
}
ZLKDispatchQueue& getTerminationQueue() {
  static constinit Ref<ZLKDispatchQueue> queue;
  return create_queue_once("termination", queue);
}

void printTree() {
  char prefix[64] = "";
  zlk_log(kLogServiceTree, "Services:%zu", registered_services()->getCount());
  if (root) print_tree(prefix, 0, *root);
}
