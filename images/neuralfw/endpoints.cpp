// This image has no endpoints: the host communicates through scratch registers instead of the mailbox.
#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {{}};
