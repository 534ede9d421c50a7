// Identifies the version of the kernel.
#pragma once

#define KSQ_VERSION_MAJOR 1
#define KSQ_VERSION_MINOR 0
#define KSQ_VERSION_PATCH 0

extern "C" {
extern const char KSQ_version_identity[16];  // a text that __ksq_version_string begins with
extern const char __ksq_version_string[];
extern const char KSQ_client_version_string[];  // version of the application
}
