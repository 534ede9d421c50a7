// Endpoint 0: the host hands over its memory and the devices' places, one parameter at a time.
#include "dmashim/dma_endpoint.h"
#include "dmashim/dump.h"
#include "dmashim/host_endpoint.h"
#include "dmashim/shims.h"

constinit HostMemory segment_list{kSegmentUnit, kMostSegmentUnits, HostMemory::Mapping::as_is};
constinit HostMemory response_buffer{sizeof(BufferTimes), kMostResponseSlots, HostMemory::Mapping::as_is};

namespace {
constinit HostMemory mmio_map, shim_setup, device_setup;

struct Region {
  u32 page_parameter;  // the size's follows
  HostMemory& memory;
  void (*apply)(const HostMemory& memory);  // once the memory is there
};
constexpr Region kRegions[] = {
    {kSegmentListPage, segment_list, nullptr},
    {kResponsePage, response_buffer, nullptr},
    {kDumpTextPage, dump_text, nullptr},
    {kMmioMapPage, mmio_map, mmio_map_apply},
    {kDeviceSetupPage, device_setup, device_setup_apply},
    {kWrapperTunablesPage, wrapper_tunables, [](const HostMemory&) { apply_wrapper_tunables(); }},
    {kFabricTunablesPage, fabric_tunables, [](const HostMemory&) { apply_fabric_tunables(); }},
    {kShimSetupPage, shim_setup, shim_setup_apply},
    {kPowerRegistersPage, power_registers, nullptr},
};

bool set_parameter(u32 parameter, u32 value) {
  for (const Region& region : kRegions) {
    const bool is_page = parameter == region.page_parameter;
    if (!is_page && parameter != region.page_parameter + 1) continue;
    const bool was_mapped = region.memory.is_mapped();
    if (!(is_page ? region.memory.set_page(value) : region.memory.set_count(value))) return false;
    if (region.apply && !was_mapped && region.memory.is_mapped()) region.apply(region.memory);
    return true;
  }
  return false;
}

struct ControlEndpoint final : HostEndpoint {
  ControlEndpoint() : HostEndpoint(kControlEndpoint) { register_endpoint(this); }

  void handle_message(HostMessage request) override {
    ep_log_message(this, request);
    switch (request.opcode) {
      case kPing: return ep_reply(this, request, kAcknowledge);
      case kGetValue:
        return request.parameter ? ep_reply_error(this, request, kBadParameter)
                                 : ep_reply(this, request, kValue, kProtocolVersion);
      case kSetParameter:
        return set_parameter(request.parameter, static_cast<u32>(request.data))
                   ? ep_reply(this, request, kAcknowledge)
                   : ep_reply_error(this, request, kBadParameter);
      default: return ep_reply_error(this, request, kUnsupported);
    }
  }
};
[[gnu::init_priority(102)]] ControlEndpoint control_endpoint;
}  // namespace
