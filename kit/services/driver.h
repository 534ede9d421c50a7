// Defines which services start when another service registers. Each service is declared in its source file, and its
// place is defined in tree.h:
//
//   constexpr Property kProperties[] = {{"endpoint", ServiceId::system_endpoint}, {"cache-size", 512}};
//   constinit ZLKPowerLogService power_log;
//   TABLE_RECORD(_zlk_sys_drv) ZLKDriverRecord driver =
//       make_static_driver(power_log, ServiceId::power_log, "powerlog-service", ServiceId::system_endpoint,
//                          kProperties);
//
// The fourth argument is the provider. If the provider does not exist, the service is not started. A driver can also
// create a new service for each matching provider; it then has its own functions `match` and `start`.
#pragma once
#include "kernel/image/table.h"
#include "kit/formats/property_table.h"
#include "kit/services/service.h"
#include "kit/services/tree.h"

struct ZLKDriverRecord {
  ServiceId id;          // determines the order in which a provider's services start
  const char* category;  // for each category, the driver with the highest score is started
  // Returns a score, or 0 if the driver does not support the provider.
  u32 (*match)(ZLKService& provider, const ZLKDriverRecord& record);
  // Starts the driver's service. Returns null on failure; the driver with the next score is then tried.
  Ref<ZLKService> (*start)(ZLKService& provider, const ZLKDriverRecord& record);

  // For services that exist from the beginning
  ZLKService* service = nullptr;
  ServiceId provider = ServiceId::root;
  std::span<const Property> properties{};

  u64 category_number = 0;  // if not 0: the host reads this number instead of `category`
};

u32 _driver_match(ZLKService& provider, const ZLKDriverRecord& record);
Ref<ZLKService> _driver_start(ZLKService& provider, const ZLKDriverRecord& record);

constexpr ZLKDriverRecord make_static_driver(ZLKService& service, ServiceId id, const char* name,
                                             ServiceId provider, std::span<const Property> properties = {}) {
  return {id, name, _driver_match, _driver_start, &service, provider, properties};
}
