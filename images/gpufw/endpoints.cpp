#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 32, 0, "management"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog"},
    {32, 64, 0, "gfx_msgs"},
    {33, 1024, 0, "gfx_ints"},
    {},
};
