// What tells one kernel from another.
#pragma once

#define KSQ_VERSION_MAJOR 1
#define KSQ_VERSION_MINOR 0
#define KSQ_VERSION_PATCH 0

extern "C" {
extern const char KSQ_version_identity[16];  // a text; __ksq_version_string begins with it
extern const char __ksq_version_string[];
extern const char KSQ_client_version_string[];  // of the application
}
