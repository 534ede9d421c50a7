// Endpoints of route 0, which leads to the always-on processor and not, as in most images, to the host.
#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {32, 64, 0, "user1"},
    {33, 64, 0, "user2"},
    {34, 64, 0, "user3"},
    {35, 64, 0, "user4"},
    {36, 64, 0, "user5"},
    {37, 64, 0, "user6"},
    {38, 64, 0, "user7"},
    {KSQ_EP_PEER_CRASHLOG, 64, 0, "cvl crashlog"},
    {},
};
