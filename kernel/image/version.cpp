#include "kernel/image/version.h"

#include "kernel/options.h"

#define STRINGIFY_TOKEN(value) #value
#define STRINGIFY(value) STRINGIFY_TOKEN(value)
#if KSQ_DEBUG
#define CONFIGURATION_SUFFIX " debug"
#else
#define CONFIGURATION_SUFFIX " release"
#endif
#define IDENTITY               \
  STRINGIFY(KSQ_VERSION_MAJOR) \
  "." STRINGIFY(KSQ_VERSION_MINOR) "." STRINGIFY(KSQ_VERSION_PATCH) CONFIGURATION_SUFFIX

constinit const char KSQ_version_identity[] = IDENTITY;
constinit const char __ksq_version_string[] = IDENTITY ", pages of " STRINGIFY(KSQ_PAGE_SIZE);
