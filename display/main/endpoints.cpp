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
constexpr Property kSmcProperties[] = {{"SharedMemoryOffset", DataWord(chip::kDisplayMailboxOffset)}};

constexpr KSQ_endpoint_record kAlwaysOnEndpoints[] = {{32, 8, 1, "bev-comms-ep"}, {}};
constinit ZLKMBIRoute always_on_route(kAlwaysOnEndpoints, &KSQ_dev_wrapper_iop_outbox3,
                                      &KSQ_dev_wrapper_iop_inbox3);
constinit ZLKBEVEndpoint always_on(32, display_patch_always_on_base, display_patch_always_on_size);

constexpr ZLKDriverRecord on_host_route(ZLKEndpoint& endpoint, ServiceId node, const char* name) {
  return static_service(endpoint, node, name, ServiceId::host_route, kEndpointProperties);
}
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord zlk_endpoint_drivers[] = {
    static_service(endpoints, ServiceId::endpoints, "endpoints", ServiceId::platform_expert,
                   kMainWorkloopProperties),
    static_service(host_route, ServiceId::host_route, "ap-route", ServiceId::endpoints, kRouteProperties),
    on_host_route(management, ServiceId::management_endpoint, "management-ep"),
    on_host_route(crashlog, ServiceId::crashlog_endpoint, "crashlog-ep"),
    on_host_route(syslog, ServiceId::syslog_endpoint, "syslog-ep"),
    on_host_route(kdebug, ServiceId::kdebug_endpoint, "kdebug-ep"),
    on_host_route(reports, ServiceId::report_endpoint, "report-ep"),
    on_host_route(framebuffer_link, ServiceId::framebuffer_link, "gxv-link"),
    on_host_route(system_endpoint, ServiceId::system_endpoint, "system-ep"),
    on_host_route(test, ServiceId::test_endpoint, "test-ep"),
    on_host_route(expert, ServiceId::platform_expert_endpoint, "pyxexpert-ep"),
    on_host_route(display, ServiceId::display_endpoint, "disp0-ep"),
    on_host_route(av_controller, ServiceId::av_controller_endpoint, "pyxav-controller-ep"),
    on_host_route(av_power, ServiceId::av_power_endpoint, "pyxav-power-ep"),
    on_host_route(av_sac, ServiceId::av_sac_endpoint, "pyxav-sac-ep"),
    on_host_route(av_device, ServiceId::av_device_endpoint, "pyxav-device-ep"),
    on_host_route(av_service, ServiceId::av_service_endpoint, "pyxav-service-ep"),
    on_host_route(av_interface, ServiceId::av_interface_endpoint, "pyxav-interface-ep"),
    on_host_route(ltq, ServiceId::ltq_endpoint, "ltqservice-ep"),
    static_service(controller_endpoint, ServiceId::smc_endpoint, "zlksmc-service-ep", ServiceId::host_route),
    static_service(controller, ServiceId::smc, "zlksmc-service", ServiceId::smc_endpoint, kSmcProperties),
    static_service(always_on_route, ServiceId::always_on_route, "bev-route", ServiceId::endpoints,
                   kRouteProperties),
    static_service(always_on, ServiceId::always_on_endpoint, "bev-comms-ep", ServiceId::always_on_route,
                   kEndpointProperties),
};
