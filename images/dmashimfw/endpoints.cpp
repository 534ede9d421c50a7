#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 32, 0, "management"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog"},
    {KSQ_EP_SYSLOG, 256, 0, "syslog"},
    {KSQ_EP_KDEBUG, 8, 0, "kdebug"},
    {KSQ_EP_REPORT, 8, 0, "ioreporting"},
    {32, 64, 0, "fennix_msg"},
    {},
};
