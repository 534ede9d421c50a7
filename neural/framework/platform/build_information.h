// Information that identifies a build of the firmware.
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
// Returns name and version of the nth repository that the firmware was built from; -1: there are fewer.
int GetRepositoryInfo(u32 n, const char** name, const char** version);
