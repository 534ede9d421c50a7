// What tells one build of the firmware from another.
#pragma once
#include "common/types.h"

const char* GetToolchainName();
const char* GetToolchainVersion();
const char* GetToolchainType();
const char* GetDisclaimer();
const char* GetApplication();
const char* GetCompileMode();
const char* GetLinkDate();
const char* GetLinkTime();
const char* GetRelease();
const char* GetDeviceName();
inline bool IsDiagsImage() { return false; }
// Of the repositories that it was built from, each with a version. -1: there are not so many.
int GetRepositoryInfo(u32 n, const char** name, const char** version);
