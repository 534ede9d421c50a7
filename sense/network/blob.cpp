#include "sense/network/blob.h"

#include <cstdio>

namespace {
u32 value_count(const nn_extents& extents) {
  return extents.width * extents.height * extents.channels * extents.n_batch * extents.seq_len;
}

void warn_unless_extent_is_one(u32 extent, const char* format) {
  if (extent != 1) std::printf(format, extent);
}
}  // namespace

void nn_blob_set(nn_blob* blob, u32 width, u32 height, u32 channels, u32 n_batch, u32 seq_len, float* data) {
  const nn_extents shape{width, height, channels, n_batch, seq_len};
  if (value_count(shape)) {
    *blob = {width, height, channels, n_batch * seq_len, data, shape, blob->rank};
  } else {
    *blob = {0, 0, 0, 0, nullptr, shape, blob->rank};
  }
}

void nn_blob_clear(nn_blob* blob) { *blob = {}; }

u64 nn_blob_count(const nn_blob* blob) {
  const auto extent = [](u32 value) { return static_cast<u64>(s64{static_cast<s32>(value)}); };
  return extent(blob->width) * extent(blob->height) * extent(blob->channels) * extent(blob->items);
}

u64 nn_blob_bytes(const nn_blob* blob) { return nn_blob_count(blob) * sizeof(float); }

void nn_blob_alloc(nn_blob* blob, nn_arena* arena, const nn_extents& shape) {
  nn_blob_clear(blob);
  const u64 start = arena->used, end = start + nn_arena_align(u64{value_count(shape)} * sizeof(float));
  if (end > arena->capacity || !arena->base) __builtin_trap();
  arena->used = end;
  nn_blob_set(blob, shape.width, shape.height, shape.channels, shape.n_batch, shape.seq_len,
              reinterpret_cast<float*>(arena->base + start));
}

nn_dimensions nn_shape_resolve(const nn_shape& shape) {
  const auto& [width, height, channels, n_batch, seq_len] = shape.extents;
  s32 rank = shape.rank;
  if (rank == -1) {
    rank = seq_len > 1 ? 5 : 4;
  } else {
    if (rank < 1) warn_unless_extent_is_one(width, "Invalid width: %d");
    if (rank < 2) warn_unless_extent_is_one(height, "Invalid height: %d");
    if (rank < 3) warn_unless_extent_is_one(channels, "Invalid channels: %d");
    if (rank < 4) warn_unless_extent_is_one(n_batch, "Invalid n_batch: %d");
  }
  if (rank <= 4) warn_unless_extent_is_one(seq_len, "Invalid seq len: %d");

  switch (rank) {
    case 0: return {{}, rank};
    case 1: return {{width}, rank};
    case 2: return {{height, width}, rank};
    case 3: return {{channels, height, width}, rank};
    case 4: return {{n_batch, channels, height, width}, rank};
    case 5: return {{seq_len, n_batch, channels, height, width}, rank};
  }
  std::printf("Invalid rank: %d", rank);
  return {{}, rank};
}

nn_rows nn_outer_inner(const nn_dimensions& dimensions, bool by_last_axis) {
  const s32 rank = dimensions.rank, first_inner = by_last_axis ? rank - 1 : rank - 3;
  nn_rows rows{1, 1};
  for (s32 i = 0; i < rank; ++i) {
    (i < first_inner ? rows.outer : rows.inner) *= static_cast<u64>(s64{static_cast<s32>(dimensions.d[i])});
  }
  return rows;
}
