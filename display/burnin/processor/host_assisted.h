// The variant of the burn-in processor in which the host stores the history and performs the calculations. This class
// passes buffers to the host and keeps the latest statistics from the host.
#pragma once
#include "display/burnin/processor/host_protocol.h"
#include "display/burnin/processor/processor.h"

class HostAssistedBicProcessor final : public BICProcessor {
 public:
  bool supports_scale(BicSubsampling scale) override;
  u32 history_bytes(BicSubsampling scale) const override;
  void host_ready(bool is_ready) override;
  void await_history() override;

 private:
  GXVStatus run_init(const Command& command) override;
  GXVStatus run_update(const Command& command) override;
  BicResult run_gain_calculation(const Command& command) override;
  BicResult run_history_export(const Command& command) override;
  GXVStatus create_bim_report(BimRecord& output) override;
  GXVStatus create_tbim_report(TbimRecord& output) override;

  void make_sep();
  void verify_tbim_tiles();
  void wait_host_ready();
  template <typename Call, typename CoarseCall>
  GXVStatus transfer_history(const char* caller, const Command& command, const Call& call,
                             const CoarseCall& coarse_call);
  GXVStatus do_init(const Command& command);
  GXVStatus do_export(const Command& command);
  template <typename Operation>
  GXVStatus run_with_host_buffer(const IoMemory& memory, Operation operation);
  GXVStatus encode_gains(const IoMemory& gains, const std::array<u32, 3>& offsets, const BicMaps& maps,
                         std::array<u32, 3>& sizes) const;

  bool is_announced_ = false;  // whether the host has received the panel's size and type
  bool is_host_ready_ = false;
  bool has_statistics_ = false, has_regions_ = false;
  BimStatistics statistics_{};
  BicHostRegions region_losses_{};
};
