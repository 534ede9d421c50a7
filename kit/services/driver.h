// What starts when a service registers. A file that defines a service says so, and tree.h has its place:
//
//   constexpr Property kProperties[] = {{"endpoint", Node::system_endpoint}, {"cache-size", 512}};
//   constinit ZLKPowerLogService power_log;
//   TABLE_RECORD(_zlk_sys_drv) ZLKDriverRecord driver =
//       static_service(power_log, Node::power_log, "powerlog-service", Node::system_endpoint, kProperties);
//
// A driver that makes its services as it finds something to drive brings functions of its own. A provider is named by
// its node: whoever stands below one that is not there does not start.
#pragma once
#include "kernel/boot/table.h"
#include "kit/formats/property_table.h"
#include "kit/services/service.h"
#include "kit/services/tree.h"

struct ZLKDriverRecord {
  Node place;            // they are tried in this order
  const char* category;  // of each, the driver with the best score starts
  u32 (*match)(ZLKService& provider, const ZLKDriverRecord& record);  // a score, or 0: not for this one
  Ref<ZLKService> (*start)(ZLKService& provider,
                           const ZLKDriverRecord& record);  // null: the next best is tried

  // Of a service that exists from the start.
  ZLKService* service = nullptr;
  Node provider = Node::root;
  std::span<const Property> properties{};

  u64 category_number = 0;  // what the host is told instead of the category's name
};

u32 _driver_match(ZLKService& provider, const ZLKDriverRecord& record);
Ref<ZLKService> _driver_start(ZLKService& provider, const ZLKDriverRecord& record);

constexpr ZLKDriverRecord static_service(ZLKService& service, Node node, const char* name, Node provider,
                                         std::span<const Property> properties = {}) {
  return {node, name, _driver_match, _driver_start, &service, provider, properties};
}
