// The host's access to the burn-in compensation (protocol.h).
#pragma once
// needs: display/burnin/transfers
#include "display/burnin/digest.h"
#include "display/burnin/exposure.h"
#include "display/burnin/protocol.h"
#include "display/burnin/table_set.h"
#include "display/burnin/transfers/sequence.h"
#include "display/burnin/transfers/stream.h"
#include "display/registry/block_data.h"

namespace GXV {

class UPBlock_BICS_v4;

class BicTransfers {
 public:
  explicit BicTransfers(UPBlock_BICS_v4& block) : block_(block) {}
  void register_handlers();
  // Whether a transfer is incomplete and the host has continued it in the last minute.
  bool is_active() const;
  // Ends the transfer because the host does not continue it. If the processor still executes a command for the transfer,
  // the next request ends it.
  void abandon();
  void deploy_bic(std::span<const u32> image);
  const GXVBlockManager& block_manager() const;

 private:
  using Chunk = bic_protocol::Chunk;
  using Header = bic_protocol::CompensationHeader;

  // Compensation (compensation.cpp)
  GXVStatus get_bic_data(Chunk& record, BlockParameters parameters);
  GXVStatus set_bic_data(const Chunk& record, BlockParameters parameters);
  GXVStatus begin_compensation_read(Chunk& record);
  void on_resampled(const BicResult& result);
  GXVStatus new_bic_xfer_init();
  GXVStatus bic_header_verify(std::span<const u32> words, u32 total);
  GXVStatus receive(std::span<const u32> words, bool is_last);
  GXVStatus install_compensation();
  void build_header();
  void build_stream(BicData& tables, u32 header_size, bool has_magic);

  // The history (history.cpp)

  // Sizes of the data that are saved with the history: the time for which the panel was on, and the VSH record.
  static constexpr u32 kScreenTimeWordCount = sizeof(u64) / sizeof(u32), kVshRecordWordCount = 4;
  void append_saved_data(std::span<u32> words) const;
  void restore_saved_data(std::span<const u32> words);
  u32 history_word_count(BicSubsampling scale) const;
  GXVStatus get_bis_data(Chunk& record, BlockParameters parameters);
  GXVStatus set_bis_data(const Chunk& record, BlockParameters parameters);
  bool collect_exposure();
  GXVStatus begin_history_export(bool is_migration);
  void on_history_exported(const BicResult& result);
  GXVStatus on_history_data_available();
  void on_history_imported(const BicResult& result);

  // Statistics and reports (reports.cpp)
  GXVStatus get_bim(BimRecord& record);
  GXVStatus get_tbim(TbimRecord& record);
  GXVStatus get_sbim(BicExposure::SbimRecord& record, BlockParameters parameters);
  template <typename Record, typename Start>
  GXVStatus get_statistics(Record& record, BicTransferKind kind, u32 state, Start start);
  void on_statistics_ready(const BicResult& result);
  GXVStatus get_configuration(bic_protocol::ConfigurationReport& record);
  GXVStatus get_status(bic_protocol::StatusReport& record);
  GXVStatus get_panel_id(bic_protocol::PanelIdReport& record);
  std::vector<u8> serial_number();  // returns the serial number of the panel
  std::vector<u32> panel_id();      // the serial number, padded with zeros to whole words
  void derive_key();

  // Returns whether the display is on. If it is off, ends the transfer, since the host has to start it again later.
  bool can_access_hw();
  BicTransferSequence::Answer validate_xfer(const BicTransferSequence::Request& request);
  void extend_timeout();
  GXVStatus fail_transfer(GXVStatus status);  // ends the transfer, if one has started
  void end_transfer();

  UPBlock_BICS_v4& block_;
  BicTransferSequence sequence_;
  u64 timeout_ends_ = 0;  // when the host's transfer times out, in ticks
  std::array<u8, kBicDigestSize> key_{};

  // State of the current transfer
  std::unique_ptr<Header> header_;
  std::vector<u32> panel_id_;
  std::vector<u8> expected_id_;
  std::unique_ptr<BicStream> stream_;
  Ref<BicData> new_, source_;
  IoMemory history_;
  // What collect_exposure() has already added: nothing, the displayed picture to the sums of earlier ones, or these
  // sums to the history.
  enum : u8 {
    kNoExposureAdded,
    kFrameAddedToExposureSums,
    kExposureSumsAddedToHistory
  } collected_ = kNoExposureAdded;
  std::unique_ptr<std::byte[]> statistics_;
  GXVStatus statistics_status_ = GXV_OK;
  u32 magic_ = bic_protocol::kMagic;
  bool has_fake_id_ = false;
};

}  // namespace GXV
