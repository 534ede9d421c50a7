#include "hub/framework/routes.h"
#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog"},
    {KSQ_EP_PEER_CRASHLOG, 8, 0, "cvl_crashlog"},
    {KSQ_EP_SYSLOG, 64, 0, "syslog"},
    {KSQ_EP_REPORT, 8, 0, "ioreporting"},
    {8, 8, 0, "oslog"},
    {10, 8, 0, "pulvo"},
    {32, 8, 0, "misc"},
    {33, 8, 0, "accel"},
    {34, 8, 0, "gyro"},
    {35, 8, 0, "pressure"},
    {36, 8, 0, "qvra"},
    {37, 64, 0, "bev-audio"},
    {38, 8, 0, "baseband"},
    {39, 8, 0, "als"},
    {40, 8, 0, "devmotion6"},
    {41, 8, 0, "i2c"},
    {42, 8, 0, "profile"},
    {43, 8, 0, "bev-haptics-manager"},
    {44, 8, 0, "log"},
    {45, 8, 0, "bev-envsense"},
    {46, 8, 0, "aggregate1"},
    {47, 8, 0, "rhune"},
    {48, 8, 0, "rhune-supervisor"},
    {49, 8, 0, "compass"},
    {50, 8, 0, "devmotion"},
    {51, 8, 0, "smc-control"},
    {52, 8, 0, "disp-adc"},
    {53, 8, 0, "bev-vadde"},
    {54, 8, 0, "batt-adc"},
    {55, 8, 0, "sip-temp"},
    {56, 8, 0, "bcm-temp"},
    {57, 8, 0, "temp-service"},
    {},
};

namespace {
constexpr KSQ_endpoint_record kSensingEndpoints[] = {
    {KSQ_EP_PEER_CRASHLOG, 4, 0, "cvl_crashlog"},
    {32, 8, 0, "cvl_motion"},
    {33, 8, 0, "cvl_comm"},
    {34, 8, 0, "cvl_detent"},
    {},
};
constexpr KSQ_endpoint_record kDisplayEndpoints[] = {{32, 8, 0, "pyx"}, {}};
constexpr KSQ_endpoint_record kBluetoothEndpoints[] = {{32, 8, 0, "pelmo-bluetooth"}, {}};
}  // namespace

constinit MailboxRoute HMX_mailbox_routes[] = {
    {EndpointKind::host, 0, KSQ_platform_mbi_config},
    {EndpointKind::sensing, 1, kSensingEndpoints},
    {EndpointKind::bluetooth, 4, kBluetoothEndpoints},
    {EndpointKind::display, 3, kDisplayEndpoints},
    {EndpointKind::none},
};
