// Records of burn-in compensation that the host reads and writes, by the number of their kind. What is larger than a record
// travels in chunks.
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
  kScreenTime = 41,  // display/burnin/screen_time.h
};

// Parameters: the chunk's number, then columns and rows for each sample (1, 2 or 4), then the transfer that the firmware
// has told with the first chunk, or 0. Who writes compensation only gives the number, and who writes a history no transfer.
struct Chunk {
  static constexpr u32 kWords = 1000;

  u8 retry;  // the answer is not there yet: ask again for the same chunk
  u8 unused0[3];
  u32 transfer;
  u32 total;               // words of all chunks
  std::array<u8, 16> key;  // in what the host reads: of this transfer and no other, also after a restart
  std::array<u32, kWords> words;
};
static_assert(sizeof(Chunk) == 4028);
constexpr u32 kMigration = 1u << 30;  // with the chunk's number: a history from another system

// Compensation is a stream of words: `kMagic`, this header, the panel's identity, the entries of each colour's map, then
// their data, and `checksum` of all that.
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
  std::array<u8, 3> y_code, x_code;  // 0, 1, 2: a sample for each subpixel, for two or four of them
  u8 unused0;
  struct Size {
    u16 across, down;
  };
  std::array<Size, 3> samples;
  u16 unused1;
  std::array<u32, 3> entries_size, data_size;  // bytes
  std::array<u32, 3> gain, headroom;           // 8.24
  double common_ageing;                        // version 1
  u32 panel_id_length;                         // whole words
  u32 unused2;
  std::array<double, 3> ageing;  // from version 2 on
  s32 relative_level;            // from version 3 on; 18 bits behind the point
  u32 unused3;
};
static_assert(sizeof(CompensationHeader) == 136 && offsetof(CompensationHeader, entries_size) == 0x28 &&
              offsetof(CompensationHeader, ageing) == 0x68);
constexpr u32 kLongestPanelId = 3864;

struct ConfigurationReport {
  u32 version;
  float highest_level, reference_temperature, unit, highest_gain, common_exponent;
  std::array<float, 3> level_exponent, temperature_base, ageing_exponent, ageing_time;
  std::array<std::array<float, 7>, 4> polynomials;  // exposure of each colour, then gains
  float slope;
  std::array<float, 3> channel_scale;
  float level_coefficient, common_time, unused;
  std::array<u16, 2> history_scale;  // the coarsest that the host can have
  u32 history_words;                 // of a record at that scale
};
static_assert(sizeof(ConfigurationReport) == 220 && offsetof(ConfigurationReport, slope) == 0xB8);

struct StatusReport {
  enum State : u32 { kAwaitsHistory = 0, kIdle = 2 };  // others: the processor works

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
