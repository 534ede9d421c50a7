#include "kernel/image/version.h"

#include "kernel/options.h"

#define TEXT_OF(value) #value
#define TEXT(value) TEXT_OF(value)
#if KSQ_DEBUG
#define CONFIGURATION " debug"
#else
#define CONFIGURATION " release"
#endif
#define IDENTITY TEXT(KSQ_VERSION_MAJOR) "." TEXT(KSQ_VERSION_MINOR) "." TEXT(KSQ_VERSION_PATCH) CONFIGURATION

constinit const char KSQ_version_identity[] = IDENTITY;
constinit const char __ksq_version_string[] = IDENTITY ", pages of " TEXT(KSQ_PAGE_SIZE);
