// Data that the network's layers exchange: arrays of floats with five dimensions, and the memory for them.
#pragma once
#include <array>

#include "common/types.h"

struct nn_extents {
  u32 width, height, channels, n_batch, seq_len;
};

// The value at (w, h, c, n, s) has the index (((s * n_batch + n) * channels + c) * height + h) * width + w.
struct nn_blob {
  // The dimensions that the layers use; `items` is n_batch * seq_len.
  u32 width, height, channels, items;
  float* data;  // not owned; null if one of the dimensions is 0
  nn_extents shape;
  s32 rank;
};

struct nn_blob_list {
  std::array<nn_blob*, 4> blobs;
  u64 count;

  nn_blob& operator[](u32 index) const { return *blobs[index]; }
};

// A constant table.
template <typename Element>
struct nn_view {
  const Element* data = nullptr;
  u64 count = 0;
};

void nn_blob_set(nn_blob* blob, u32 width, u32 height, u32 channels, u32 n_batch, u32 seq_len, float* data);
void nn_blob_clear(nn_blob* blob);
u64 nn_blob_count(const nn_blob* blob);
u64 nn_blob_bytes(const nn_blob* blob);

// A memory region for blobs, which are allocated one behind the other. Sizes are rounded up to multiples of 128 bytes.
struct nn_arena {
  u64 capacity, used;
  u8* base;
};
constexpr u64 nn_arena_align(u64 bytes) { return (bytes + 127) & ~u64{127}; }
// Stops the image if the arena has no region or not enough memory.
void nn_blob_alloc(nn_blob* blob, nn_arena* arena, const nn_extents& shape);

struct nn_shape {
  nn_extents extents;
  s32 rank = -1;  // number of dimensions; -1: 5 if there are several sequence steps, otherwise 4
};
struct nn_dimensions {
  std::array<u32, 5> d;  // the outermost first
  s32 rank;
};
// Extents beyond the rank should be 1; other values are reported on the console.
nn_dimensions nn_shape_resolve(const nn_shape& shape);

// A blob as `outer` rows of `inner` values. Each row is either an item with all its channels, or a single line along
// the width.
struct nn_rows {
  u64 outer, inner;
};
nn_rows nn_outer_inner(const nn_dimensions& dimensions, bool by_last_axis);
inline nn_rows nn_rows_of(const nn_blob& blob, bool by_last_axis) {
  return nn_outer_inner(nn_shape_resolve({blob.shape}), by_last_axis);
}
