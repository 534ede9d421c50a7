#include "kit/services/driver.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "kit/log.h"
#include "kit/services/registry.h"

extern "C" ZLKDriverRecord __start__zlk_sys_drv[], __stop__zlk_sys_drv[];

namespace {
// Returns all drivers, sorted by their place. The linker collects them in arbitrary order.
std::span<const ZLKDriverRecord> drivers() {
  // The table is sorted when the root service registers, before there are other threads.
  static constinit bool are_in_order = false;
  const std::span<ZLKDriverRecord> all(__start__zlk_sys_drv, __stop__zlk_sys_drv);
  if (!std::exchange(are_in_order, true)) {
    std::ranges::sort(all, {}, &ZLKDriverRecord::id);
    const auto twice = std::ranges::adjacent_find(all, {}, &ZLKDriverRecord::id);
    ZLK_ASSERT(twice == all.end(), "driver.place", twice->category);
  }
  return all;
}

// Returns the static service at this place in the service tree, or null. _driver_match() compares its address with that
// of a provider, since a service of the host could have the same name or number.
const ZLKService* find_static_service(ServiceId id) {
  if (id == ServiceId::root) return ZLKRootService::getRoot().get();
  const auto driver = std::ranges::lower_bound(drivers(), id, {}, &ZLKDriverRecord::id);
  return driver != drivers().end() && driver->id == id ? driver->service : nullptr;
}

struct DriverCandidate {
  const ZLKDriverRecord* driver;
  u32 score;
};

std::vector<DriverCandidate> find_drivers(ZLKService& service) {
  std::vector<DriverCandidate> found;
  for (const ZLKDriverRecord& driver : drivers())
    if (const u32 score = driver.match(service, driver)) found.push_back({&driver, score});
  return found;
}

bool start_driver(ZLKService& provider, const DriverCandidate& candidate) {
  const ZLKDriverRecord& driver = *candidate.driver;
  const auto started = driver.start(provider, driver);
  if (!started) return false;
  started->setNumberProperty("score", candidate.score);
  if (driver.category_number)
    started->setNumberProperty("category", driver.category_number);
  else
    started->setPropertyByName("category", ZLKString::withCStringNoCopy(driver.category));
  return true;
}
}  // namespace

void matchDrivers(ZLKService& service) {
  const Ref<ZLKService> held(&service);
  notify(ZLKServiceNotification::registered, service);
  for (auto candidates = find_drivers(service); !candidates.empty();) {
    const std::string_view category = candidates[0].driver->category;
    const auto is_rival = [&](const DriverCandidate& other) { return other.driver->category == category; };
    const auto best = std::ranges::max_element(
        candidates, {}, [&](const DriverCandidate& other) { return is_rival(other) ? other.score : 0; });
    const DriverCandidate candidate = *best;
    candidates.erase(best);
    if (start_driver(service, candidate)) std::erase_if(candidates, is_rival);
  }
}

u32 _driver_match(ZLKService& provider, const ZLKDriverRecord& record) {
  return find_static_service(record.provider) == &provider &&
         provider.getPropertyByName("re-registered").get() != ZLKTrue();
}

Ref<ZLKService> _driver_start(ZLKService& provider, const ZLKDriverRecord& record) {
  const auto properties = ZLKDictionary::initWithObjects(record.properties);
  properties->setObject("VLKO,phandle", make_number_or_boolean(static_cast<u64>(record.id)));
  properties->setObject("name", ZLKString::withCStringNoCopy(record.category));
  record.service->count_creation();
  return ZLKService::attachAndStart(provider, record.service, properties);
}
