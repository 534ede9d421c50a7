// Endpoints to the host, for images that define none themselves.
#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management-ep"}, {KSQ_EP_CRASHLOG, 8, 0, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 0, "syslog-ep"},       {KSQ_EP_KDEBUG, 64, 0, "kdebug-ep"},
    {KSQ_EP_REPORT, 8, 0, "report-ep"},         {},
};
