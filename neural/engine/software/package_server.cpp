#include "neural/engine/software/package_server.h"

void CQtxServer::ProgramInfo() const {
  static constexpr const char* kNames[kMaxNetworks] = {
      "k563_fd",   "",        "k563_ad",   "k563_lo",      "pemx_ssd",        "pemx_trk_ex", "pemx_trk_xcorr",
      "pemx_attr", "k563_od", "pemx2_ssd", "pemx2_trk_ex", "pemx2_trk_xcorr", "pemx2_attr",  "pemx2_sal"};
  for (u32 i = 0; i < kMaxNetworks; ++i)
    if (networks_[i].is_present)
      CLogger::Print("net: %16s, compiler 0x%x\n", kNames[i] ? kNames[i] : "", networks_[i].compiler_version);
}
