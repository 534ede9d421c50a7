// The links to the host and to the other coprocessors, with their endpoints
#include "chip/display.h"
#include "display/platform/devices.h"
#include "display/platform/patches.h"
#include "kernel/protocol/system_endpoints.h"
#include "kit/endpoints/endpoint.h"
#include "kit/services/driver.h"
#include "kit/system/smc.h"

namespace {
constexpr Property kMainWorkloopProperties[] = {{"use-workloop-thread", "main"}};
constexpr Property kRouteProperties[] = {{"generate-route-config", Bytes()}};
constexpr Property kEndpointProperties[] = {
    {"local_stop_state", 0}, {"remote_stop_state", 0}, {"local_shtdn_state", 0}, {"version", "1"}};

constinit ZLKDTService endpoints;
constinit ZLKMBIRoute host_route(KSQ_platform_mbi_config);

constinit ZLKBuiltinAPMailboxEndpoint management(KSQ_EP_MANAGEMENT), crashlog(KSQ_EP_CRASHLOG),
    syslog(KSQ_EP_SYSLOG), kdebug(KSQ_EP_KDEBUG), reports(KSQ_EP_REPORT), framebuffer_link(55);
constinit ZLKMailboxRemoteSharedMemoryEndpoint system_endpoint(32), test(33), expert(34), display(35),
    av_controller(36), av_power(37), av_sac(38), av_device(39), av_service(40), av_interface(41), ltq(42);

constinit const MailboxRouteRecord kControllerRoute = {"pyx-2-smc", 32, 4, KSQ_dev_wrapper_iop_outbox2,
                                                       KSQ_dev_wrapper_iop_inbox2};
constinit _ZLKMailboxEndpoint controller_endpoint(kControllerRoute);
constinit VelkoSMC controller;
constexpr Property kSmcProperties[] = {{"SharedMemoryOffset", NumberAsData(chip::kDisplayMailboxOffset)}};

constexpr KSQ_endpoint_record kAlwaysOnEndpoints[] = {{32, 8, 1, "bev-comms-ep"}, {}};
constinit ZLKMBIRoute always_on_route(kAlwaysOnEndpoints, &KSQ_dev_wrapper_iop_outbox3,
                                      &KSQ_dev_wrapper_iop_inbox3);
constinit ZLKBEVEndpoint always_on(32, display_patch_always_on_base, display_patch_always_on_size);

constexpr ZLKDriverRecord make_host_endpoint_driver(ZLKEndpoint& endpoint, ServiceId node, const char* name) {
  return make_static_driver(endpoint, node, name, ServiceId::host_route, kEndpointProperties);
}
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord zlk_endpoint_drivers[] = {
    make_static_driver(endpoints, ServiceId::endpoints, "endpoints", ServiceId::platform_expert,
                       kMainWorkloopProperties),
    make_static_driver(host_route, ServiceId::host_route, "ap-route", ServiceId::endpoints, kRouteProperties),
    make_host_endpoint_driver(management, ServiceId::management_endpoint, "management-ep"),
    make_host_endpoint_driver(crashlog, ServiceId::crashlog_endpoint, "crashlog-ep"),
    make_host_endpoint_driver(syslog, ServiceId::syslog_endpoint, "syslog-ep"),
    make_host_endpoint_driver(kdebug, ServiceId::kdebug_endpoint, "kdebug-ep"),
    make_host_endpoint_driver(reports, ServiceId::report_endpoint, "report-ep"),
    make_host_endpoint_driver(framebuffer_link, ServiceId::framebuffer_link, "gxv-link"),
    make_host_endpoint_driver(system_endpoint, ServiceId::system_endpoint, "system-ep"),
    make_host_endpoint_driver(test, ServiceId::test_endpoint, "test-ep"),
    make_host_endpoint_driver(expert, ServiceId::platform_expert_endpoint, "pyxexpert-ep"),
    make_host_endpoint_driver(display, ServiceId::display_endpoint, "disp0-ep"),
    make_host_endpoint_driver(av_controller, ServiceId::av_controller_endpoint, "pyxav-controller-ep"),
    make_host_endpoint_driver(av_power, ServiceId::av_power_endpoint, "pyxav-power-ep"),
    make_host_endpoint_driver(av_sac, ServiceId::av_sac_endpoint, "pyxav-sac-ep"),
    make_host_endpoint_driver(av_device, ServiceId::av_device_endpoint, "pyxav-device-ep"),
    make_host_endpoint_driver(av_service, ServiceId::av_service_endpoint, "pyxav-service-ep"),
    make_host_endpoint_driver(av_interface, ServiceId::av_interface_endpoint, "pyxav-interface-ep"),
    make_host_endpoint_driver(ltq, ServiceId::ltq_endpoint, "ltqservice-ep"),
    make_static_driver(controller_endpoint, ServiceId::smc_endpoint, "zlksmc-service-ep",
                       ServiceId::host_route),
    make_static_driver(controller, ServiceId::smc, "zlksmc-service", ServiceId::smc_endpoint, kSmcProperties),
    make_static_driver(always_on_route, ServiceId::always_on_route, "bev-route", ServiceId::endpoints,
                       kRouteProperties),
    make_static_driver(always_on, ServiceId::always_on_endpoint, "bev-comms-ep", ServiceId::always_on_route,
                       kEndpointProperties),
};
