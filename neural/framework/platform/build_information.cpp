#include "neural/framework/platform/build_information.h"

#include <cstring>

#include "kernel/image/version.h"
#include "kernel/options.h"

const char* GetToolchainName() { return "GNU"; }
// __VERSION__ also contains the compiler's name, and then does not fit into the host's record.
const char* GetToolchainVersion() { return __clang_version__; }
const char* GetToolchainType() { return "clang/clang++"; }  // the host's tools only accept this value
const char* GetDisclaimer() { return "For the neural engine's controller only"; }
const char* GetApplication() { return KSQ_client_version_string; }
const char* GetCompileMode() { return kDebug ? "debug" : "release"; }
const char* GetLinkDate() { return __DATE__; }
const char* GetLinkTime() { return __TIME__; }
const char* GetRelease() { return KSQ_version_identity; }
const char* GetDeviceName() { return "__generic_device__"; }

namespace {
// Lists of texts. Each text ends with a zero byte, and an empty text ends the list.
constexpr char reponames[] = "firmware\0kernel\0";
constexpr char repoversions[] = "";

const char* nth_string(const char* list, u32 n) {
  for (; n && *list; --n) list += std::strlen(list) + 1;
  return list;
}
}  // namespace

int GetRepositoryInfo(u32 n, const char** name, const char** version) {
  const char *const found = nth_string(reponames, n), *const its_version = nth_string(repoversions, n);
  if (!*found || !*its_version) return -1;
  *name = found;
  *version = its_version;
  return 0;
}
