// Records with which the host accesses the burn-in compensation, and their types. Data that are larger than a record
// are transferred in chunks.
#pragma once
#include <array>

#include "common/types.h"

namespace bic_protocol {

enum Type : u32 {
  kCompensation = 12,
  kHistory = 13,
  kConfiguration = 14,
  kBim = 15,
  kStatus = 16,
  kSbim = 17,
  kTbim = 18,
  kPanelId = 31,
  kScreenTime = 41,  // see display/burnin/screen_time.h
};

// A part of a transfer. The host's request has up to four parameters:
// - the number of the chunk
// - how many columns of the panel share a sample (1, 2 or 4)
// - how many rows of the panel share a sample
// - the identifier of the transfer: 0 in the first request, then `transfer` from the answer
// To write compensation data, the host specifies only the number of the chunk; to write a history, it omits the
// identifier.
//
// Transfers fail with GXV_UNSUPPORTED while the display is off or disabled, so the host must read the history before
// that. The firmware keeps the history until the coprocessor is reset.
struct Chunk {
  static constexpr u32 kWordCount = 1000;

  // The answer is not ready; the host must request the same chunk again. While the firmware prepares the answer,
  // requests for chunk 0 fail with GXV_BUSY.
  u8 retry;
  u8 unused0[3];
  u32 transfer;
  u32 total;  // number of words in all chunks
  // Identifies a transfer of data to the host. No earlier transfer had the same key, not even before a restart.
  std::array<u8, 16> key;
  std::array<u32, kWordCount> words;
};
static_assert(sizeof(Chunk) == 4028);
// Flag in the number of the chunk: the history comes from another device.
constexpr u32 kMigrationFlag = 1u << 30;

// Compensation is a stream of words: `kMagic`, this header, the identifier of the panel, the entries of each colour's
// map, the data of the maps, and a `checksum` of everything before it.
constexpr u32 kMagic = 0x42494320;
constexpr u32 checksum(u32 sum, u32 word) { return word ^ (sum >> 15 | sum << 17); }

struct CompensationHeader {
  static constexpr u32 kVersion = 3;
  static constexpr u32 size(u32 version) {
    switch (version) {
      case 1: return 104;
      case 2: return 128;
      default: return 136;
    }
  }

  u32 version;
  std::array<u8, 3> fraction_bits, sample_bits, one, zero0, zero1;
  std::array<u8, 3> y_exponent, x_exponent;  // 0, 1, 2: one, two or four rows or columns share a sample
  u8 unused0;
  struct Size {
    u16 across, down;
  };
  std::array<Size, 3> samples;
  u16 unused1;
  std::array<u32, 3> entries_size, data_size;  // sizes of each colour's map in bytes
  std::array<u32, 3> gain, headroom;           // factors for the map and for the whole picture (8.24)
  double common_ageing;                        // only valid in version 1
  u32 panel_id_length;                         // length of the panel's identifier in bytes, a multiple of 4
  u32 unused2;
  std::array<double, 3> ageing;  // since version 2
  s32 relative_level;            // since version 3; 18 fractional bits
  u32 unused3;
};
static_assert(sizeof(CompensationHeader) == 136 && offsetof(CompensationHeader, entries_size) == 0x28 &&
              offsetof(CompensationHeader, ageing) == 0x68);
constexpr u32 kMaxPanelIdLength = 3864;

struct ConfigurationReport {
  u32 version;
  float highest_level, reference_temperature, unit, highest_gain, common_exponent;
  std::array<float, 3> level_exponent, temperature_base, ageing_exponent, ageing_time;
  // Three for the exposure of the colours, then one for the gains.
  std::array<std::array<float, 7>, 4> polynomials;
  float slope;
  std::array<float, 3> channel_scale;
  float level_coefficient, common_time, unused;
  // The lowest resolution of a history: how many columns and rows of the panel share a sample.
  std::array<u16, 2> history_scale;
  u32 history_word_count;  // size of a history with this resolution
};
static_assert(sizeof(ConfigurationReport) == 220 && offsetof(ConfigurationReport, slope) == 0xB8);

struct StatusReport {
  enum State : u32 { kAwaitsHistory = 0, kIdle = 2 };  // other values: the burn-in block executes a job

  u32 version, unused0;
  u8 is_accessible, is_initialised, unused1[2];
  u32 state, frames, retiring_swap;
  u8 wants_update, is_busy, unused2[2];
  u32 transfer_kind, total, next_chunk;
  u32 unused3[2];
};
static_assert(sizeof(StatusReport) == 48);

struct PanelIdReport {
  u32 version;
  std::array<u8, 200> id;
  u32 length;
};
static_assert(sizeof(PanelIdReport) == 208);

}  // namespace bic_protocol
