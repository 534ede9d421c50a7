// A set of compensation maps in memory that the hardware reads, and the pool of two such sets: one is prepared while
// the other is in use. A set returns to the pool when its last reference is released.
//
//   if (const Ref<BicData> next = pool.allocate()) processor.request_gain_full(completion, next->maps());
#pragma once
#include "display/burnin/processor/processor.h"

enum class BicTable { data, entries };  // the samples of a map, and the positions of its runs of 128 samples

// Returns the size of a map in bytes.
constexpr u32 buf_size(u32 width, u32 height, BicTable table, u32 sample_bits) {
  constexpr u32 kAlignment = 128;
  const auto round_up = [](u32 size) { return (size + kAlignment - 1) / kAlignment * kAlignment; };
  if (table == BicTable::entries) return round_up(height * BicMapFormat::runs_per_row(width) * sizeof(u32));
  return round_up((sample_bits * width + 7) / 8) * height;
}

class BicDataPool;

class BicData {
 public:
  struct Channel {
    IoMemory entries, data;
    u32 entries_size = 0, data_size = 0;  // used sizes in bytes; the buffers may be larger
  };

  explicit BicData(BicDataPool& pool) : pool_(pool) {}
  BicData(const BicData&) = delete;

  void retain() { ++reference_count_; }
  void release();  // releases a reference; the last one returns the set to the pool

  bool init(const std::array<u32, 3>& widths, u32 height, u32 sample_bits, MemBlockAllocator* block);
  void reset();  // resets the sizes to those of maps at full resolution
  void set_scales(const std::array<BicSubsampling, 3>& to) {
    scales = to;
    is_initialised = true;
  }
  BicMaps maps() const;
  void invalidate_cache() const;
  void clean_cache() const;

  // The hardware can only start decoding at a run of 128 samples that is stored uncompressed. Therefore at least every
  // n-th run must be uncompressed. These are the values of n for maps at full and at reduced resolution.
  struct UncompressedRunIntervals {
    u32 native, coarse;
  };
  void validate(UncompressedRunIntervals limits);

  bool is_full_resolution() const { return std::ranges::all_of(scales, &BicSubsampling::is_full_resolution); }

  std::array<Channel, 3> channels;
  std::array<BicSubsampling, 3> scales;
  bool is_valid = false, is_initialised = false;

 private:
  BicDataPool& pool_;
  u32 reference_count_ = 0;
};

// The two sets of compensation maps. Access to them is protected by the gate of the framebuffer.
class BicDataPool {
 public:
  static constexpr u32 kMapSetCount = 2;

  // Allocates the sets in `block`, or in memory of the host if it is null.
  bool init(const std::array<u32, 3>& widths, u32 height, u32 sample_bits,
            MemBlockAllocator* block = nullptr);
  Ref<BicData> allocate();  // returns null if both sets are in use

 private:
  friend class BicData;
  std::array<std::unique_ptr<BicData>, kMapSetCount> sets_;
  std::array<BicData*, kMapSetCount> free_{};
};
