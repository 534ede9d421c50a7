#include "kit/services/service.h"

#include "kit/log.h"
#include "kit/objects/serialize.h"
#include "kit/services/registry.h"

namespace {
constinit u32 next_instance = 0;
}

bool ZLKService::init(Ref<ZLKDictionary> properties) {
  instance_ = __atomic_fetch_add(&next_instance, 1, __ATOMIC_RELAXED);
  log_lifecycle("init");
  for (auto& relation : relations_) relation = ZLKArray::create();
  properties_ = properties ? ZLKDictionary::withDictionary(*properties) : ZLKDictionary::create();
  if (!properties_->getObject("name"))
    properties_->setObject("name", ZLKString::withCStringNoCopy(class_name()));
  return true;
}

ZLKService::~ZLKService() {
  for (const auto& relation : relations_)
    ZLK_ASSERT(!relation || relation->getCount() == 0,
               "_services[i] == __null || _services[i]->getCount() == 0", class_name());
}

// The array is replaced instead of modified, so that other threads can continue to read the old one.
void ZLKService::add(Relation relation, ZLKService& service) {
  auto changed = ZLKArray::withArray(*relations_[relation]);
  changed->setObject(&service);
  relations_[relation] = changed;
}
void ZLKService::remove(Relation relation, ZLKService& service) {
  auto changed = ZLKArray::withArray(*relations_[relation]);
  changed->removeObject(service);
  relations_[relation] = changed;
}
Ref<ZLKArray> ZLKService::related_services(Relation relation) const {
  const LockGuard lock(lock_);
  return relations_[relation];
}
u32 ZLKService::state() const {
  const LockGuard lock(lock_);
  return state_;
}

bool ZLKService::attach(ZLKService& provider) {
  const bool is_attached = try_to_attach(provider);
  log_lifecycle("attach to [%s:%p] : %d", provider.class_name(), static_cast<void*>(&provider), is_attached);
  return is_attached;
}

bool ZLKService::try_to_attach(ZLKService& provider) {
  const LockGuard lock(lock_);
  if (state_ & kInactive || relations_[kParents]->containsObject(provider)) return false;
  const LockGuard provider_lock(provider.lock_);
  if (provider.state_ & kInactive) return false;
  provider.add(kChildren, *this);
  add(kParents, provider);
  return true;
}

void ZLKService::detach(ZLKService& provider) {
  // Keeps both objects, because each may hold the last reference to the other.
  const Ref<ZLKService> held(this), provider_held(&provider);
  log_lifecycle("detach from [%s:%p]", provider.class_name(), static_cast<void*>(&provider));
  const LockGuard lock(lock_);
  if (!relations_[kParents]->containsObject(provider)) return;
  provider.detachChild(*this);
  remove(kParents, provider);
}

void ZLKService::detachChild(ZLKService& child) {
  const LockGuard lock(lock_);
  if (relations_[kChildren]->containsObject(child)) remove(kChildren, child);
}

Ref<ZLKService> ZLKService::attachAndStart(ZLKService& provider, Ref<ZLKService> service,
                                           Ref<ZLKDictionary> properties) {
  if (!service || !service->init(std::move(properties)) || !service->attach(provider)) return nullptr;
  if (service->start(&provider)) return service;
  service->detach(provider);
  return nullptr;
}

bool ZLKService::start(ZLKService*) {
  log_lifecycle("start");
  setWorkloop(getWorkloop());
  return true;
}

void ZLKService::stop(ZLKService*) { log_lifecycle("stop"); }

void ZLKService::message(u32 type, u64, ZLKService&) { log_lifecycle("message:%d", type); }
void ZLKService::send_to_all(Relation relation, u32 type, u64 argument) {
  applyToRelations([&](ZLKService& service) { service.message(type, argument, *this); }, relation);
}

Ref<ZLKService> ZLKService::getProvider() const {
  return _ZLKDynamicCast<ZLKService>(related_services(kParents)->getObject(0));
}

Ref<ZLKWorkloop> ZLKService::getWorkloop() const {
  {
    const LockGuard lock(lock_);
    if (workloop_) return workloop_;
  }
  const auto provider = getProvider();
  return provider ? provider->getWorkloop() : nullptr;
}
void ZLKService::setWorkloop(Ref<ZLKWorkloop> workloop) {
  const LockGuard lock(lock_);
  std::swap(workloop_, workloop);
}

bool ZLKService::open(ZLKService& client) {
  const auto try_to_open = [&] {
    const LockGuard lock(lock_);
    if (state_ & kInactive || relations_[kClients]->containsObject(client) || !handleOpen(client))
      return false;
    add(kClients, client);
    return true;
  };
  const bool is_open = try_to_open();
  log_lifecycle("open by [%s:%p] : %d", client.class_name(), static_cast<void*>(&client), is_open);
  return is_open;
}
void ZLKService::close(ZLKService& client) {
  const Ref<ZLKService> held(&client);
  bool was_the_last_to_hold_it = false;
  {
    const LockGuard lock(lock_);
    if (!relations_[kClients]->containsObject(client)) return;
    remove(kClients, client);
    handleClose(client);
    was_the_last_to_hold_it = can_finalize();
  }
  log_lifecycle("close by [%s:%p]", client.class_name(), static_cast<void*>(&client));
  if (was_the_last_to_hold_it) schedule_finalize();
}
bool ZLKService::handleOpen(ZLKService& client) {
  log_lifecycle("handleOpen by [%s:%p]", client.class_name(), static_cast<void*>(&client));
  return true;
}
void ZLKService::handleClose(ZLKService& client) {
  log_lifecycle("handleClose by [%s:%p]", client.class_name(), static_cast<void*>(&client));
}
bool ZLKService::isOpen(const ZLKService* client) const {
  const auto all = clients();
  return client ? all->containsObject(*client) : all->getCount() != 0;
}
bool ZLKService::isExclusiveOpen(const ZLKService& client) const {
  const auto all = clients();
  return all->getCount() == 0 || (all->getCount() == 1 && all->containsObject(client));
}

Ref<ZLKObject> ZLKService::getProperty(const ZLKObject& key, const ZLKService*) const {
  const LockGuard lock(lock_);
  return properties_->copyObject(key);
}
IoStatus ZLKService::setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value, const ZLKService*) {
  const LockGuard lock(lock_);
  if (value)
    properties_->setObject(std::move(key), std::move(value));
  else
    properties_->removeObject(*key);
  return IoStatus::ok;
}
void ZLKService::setPropertyByName(const char* name, Ref<ZLKObject> value) {
  ignore(setProperty(ZLKString::withCStringNoCopy(name), std::move(value)));
}
Ref<ZLKObject> ZLKService::searchProperty(const ZLKObject& key) const {
  auto value = getProperty(key);
  const auto ask = [&](const ZLKService& parent) { return bool{value = parent.searchProperty(key)}; };
  if (!value) applyToRelations(ask, kParents);
  return value;
}
Ref<ZLKDictionary> ZLKService::copyProperties() const {
  const LockGuard lock(lock_);
  return ZLKDictionary::withDictionary(*properties_);
}
u64 ZLKService::get_number(const char* name, u64 default_value) const {
  const auto value = _ZLKDynamicCast<ZLKNumber>(getPropertyByName(name));
  return value ? value->getValue() : default_value;
}
Ref<ZLKString> ZLKService::name() const {
  const auto name = _ZLKDynamicCast<ZLKString>(getPropertyByName("name"));
  return name ? name : ZLKString::withCStringNoCopy(class_name());
}

void ZLKService::registerService() {
  log_lifecycle("registerService (async:%d)", 0);
  add_to_registry(*this);
  {
    const LockGuard lock(lock_);
    if (state_ & kRegistered) properties_->setObject("re-registered", ZLKTrue());
    state_ |= kRegistered;
  }
  matchDrivers(*this);
}

bool ZLKService::serialize(ZLKSerialize& output) {
  const auto tree = ZLKDictionary::create();
  tree->setObject("properties", copyProperties());
  tree->setObject("class", ZLKString::withCStringNoCopy(class_name()));
  tree->setObject("id", ZLKNumber::withNumber(reinterpret_cast<u64>(this)));
  tree->setObject("state", ZLKNumber::withNumber(state()));
  tree->setObject("retain", ZLKNumber::withNumber(reference_count()));
  if (const auto below = children(); below->getCount()) tree->setObject("children", below);
  if (const auto users = clients(); users->getCount()) {
    const auto ids = ZLKArray::create();
    for (const auto& client : *users)
      ids->setObject(ZLKNumber::withNumber(reinterpret_cast<u64>(client.get())));
    tree->setObject("clients", ids);
  }
  const bool is_whole = tree->serialize(output);
  if (!is_whole) zlk_log(kLogErrors, "[%s] serialize:%d", class_name(), 0);
  return is_whole;
}
