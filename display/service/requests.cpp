#include "display/service/requests.h"

#include <cstring>

void ignix_request(std::span<const std::byte>) {}
u64 als_function(u64, u64, u64) { return 0; }
