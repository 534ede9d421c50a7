// The control endpoint (number 0). The host uses it to share memory with the firmware and to describe the devices, one
// parameter at a time.
#include "dmashim/dma_endpoint.h"
#include "dmashim/dump.h"
#include "dmashim/host_endpoint.h"
#include "dmashim/shims.h"
#include "kernel/platform/platform.h"

namespace {
constinit HostMemory mmio_map, shim_setup, device_setup;

struct HostMemoryRegion {
  u32 page_parameter;  // parameter with the region's page; page_parameter + 1 is the one with its size
  HostMemory& memory;
  void (*apply)(const HostMemory& memory);  // called when the memory has been mapped; may be null
};
constexpr HostMemoryRegion kHostRegions[] = {
    {kSegmentListPage, segment_list, nullptr},
    {kResponsePage, response_buffer, nullptr},
    {kDumpTextPage, dump_text, nullptr},
    {kMmioMapPage, mmio_map, mmio_map_apply},
    {kDeviceSetupPage, device_setup, device_setup_apply},
    {kShimWrapperTunablesPage, wrapper_tunables,
     [](const HostMemory& record) { tunables_apply(KSQ_dev_platform, record); }},
    {kFabricTunablesPage, fabric_tunables, [](const HostMemory& record) { tunables_apply(fabric, record); }},
    {kShimSetupPage, shim_setup, shim_setup_apply},
    {kPowerRegistersPage, power_registers, nullptr},
};

bool set_parameter(u32 parameter, u32 value) {
  for (const auto& [page_parameter, memory, apply] : kHostRegions) {
    const bool is_page = parameter == page_parameter;
    if (!is_page && parameter != page_parameter + 1) continue;
    if (!(is_page ? memory.set_page(value) : memory.set_unit_count(value))) return false;
    if (apply && memory.is_mapped()) apply(memory);
    return true;
  }
  return false;
}

struct ControlEndpoint final : HostEndpoint {
  using HostEndpoint::HostEndpoint;

  void handle_message(HostMessage request) override {
    ep_log_message(this, request);
    switch (request.opcode) {
      case kPing: ep_reply(this, request, kAcknowledge); break;
      case kGetValue:
        if (request.parameter)
          ep_reply_error(this, request, kBadParameter);
        else
          ep_reply(this, request, kValueReply, kProtocolVersion);
        break;
      case kSetParameter:
        if (set_parameter(request.parameter, request.data))
          ep_reply(this, request, kAcknowledge);
        else
          ep_reply_error(this, request, kBadParameter);
        break;
      default: ep_reply_error(this, request, kUnsupported);
    }
  }
};
constinit ControlEndpoint control{kControlEndpoint};
}  // namespace

constinit HostEndpoint& control_endpoint = control;
