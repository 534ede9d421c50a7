#include "sense/touch/contacts/blob_shape.h"

#include <algorithm>

#include "sense/touch/contacts/geometry.h"

namespace {
// Calls visit(place, weight) for each of the blob's nodes with a positive value. This value is the node's weight.
template <typename Visit>
void for_each_touched_node(const TouchGrid& grid, const TouchImage& image, const TouchBlob& blob,
                           Visit visit) {
  blob.nodes.for_each([&](Node node) {
    if (image[node] > 0) visit(grid.position(node), image[node]);
  });
}

// Returns the square root. For large numbers, only the upper bits are used.
s32 square_root(s64 square) {
  if (square < s64{1} << 31) return static_cast<s32>(isqrt_u32(static_cast<u32>(square)));
  return static_cast<s32>(isqrt_u32(static_cast<u32>(square >> 8)) * 16);
}

TouchShape ellipse_from_moments(s32 xx, s32 xy, s32 yy) {
  const s32 sum = xx + yy;
  const s32 root = square_root(s64{sum} * sum + 4 * (s64{xy} * xy - s64{xx} * yy));
  const auto extent = [](s32 moment) { return static_cast<s16>(isqrt_u32(static_cast<u32>(moment) << 9)); };
  // For nodes in a diagonal line, rounding errors can make the root larger than the sum.
  const s16 major = extent(sum + root), minor = extent(std::max(sum - root, 0));
  return {.orientation = static_cast<u16>(tulvo_atan2_approx((sum + root) / 2 - xx, xy)),
          .major = major,
          .minor = minor,
          .aspect = static_cast<s16>(minor > 0 ? major * 256 / minor : 256)};
}

u32 touched_edges(const TouchGrid& grid, const TouchImage& image, const TouchBlob& blob) {
  const s16 least = grid.is_large ? 200 : 300;
  bool top = false, bottom = false, left = false, right = false;
  blob.nodes.for_each([&](Node node) {
    if (image[node] <= least) return;
    top |= node.row == 1;
    bottom |= node.row == grid.rows;
    left |= node.column == 1;
    right |= node.column == grid.columns;
  });
  return u32{top} + bottom + left + right;
}

s32 weakness_score(const TouchGrid& grid, const TouchBlob& blob) {
  const s32 faint = (ramp_down(blob.density, 76, 102) + ramp_down(blob.strength, 64, 128)) / 2;
  return scale(faint, ramp_down(tulvo_edge_flags(grid, blob.position), 0, 400));
}

s32 width_score(const ContactRules& rules, const TouchBlob& blob) {
  if (blob.edges < 2) return 0;
  if (blob.edges > 2) return 256;
  const s32 area = (blob.last_row - blob.first_row + 1) * (blob.last_column - blob.first_column + 1);
  const s32 fill = blob.weight * 256 / area / 3;
  const s32 flat =
      ramp_down(blob.density, scale(rules.min_density, blob.strength), scale(307, blob.strength));
  return std::max(flat, std::clamp((fill - 179) * 256 / 25, 0, 256));
}
}  // namespace

void locate_blob(const TouchGrid& grid, const TouchImage& image, TouchBlob& blob) {
  s32 sum = 0;
  s64 x = 0, y = 0;
  for_each_touched_node(grid, image, blob, [&](TouchPosition place, s32 value) {
    sum += value;
    x += s64{place.x} * value;
    y += s64{place.y} * value;
  });
  blob.position = sum ? TouchPosition{static_cast<s16>(x / sum), static_cast<s16>(y / sum)} : TouchPosition{};
  blob.strength = static_cast<s16>(sum * 65 / 1024);
  blob.quarter_sum = sum / 4;
}

TouchShape tulvo_blob_moments(const TouchGrid& grid, const TouchImage& image, TouchBlob& blob) {
  constexpr s32 kUnit = 16;  // distances are divided by this value, so that their products remain small
  s32 sum = 0;
  s64 xx = 0, xy = 0, yy = 0;
  for_each_touched_node(grid, image, blob, [&](TouchPosition place, s32 value) {
    const s64 x = static_cast<s16>((place.x - blob.position.x) / kUnit);
    const s64 y = static_cast<s16>((place.y - blob.position.y) / kUnit);
    sum += value;
    xx += x * x * value;
    xy += x * y * value;
    yy += y * y * value;
  });
  blob.weight = sum / 256;
  return ellipse_from_moments(tulvo_div_scaled(xx, sum), tulvo_div_scaled(xy, sum),
                              tulvo_div_scaled(yy, sum));
}

void measure_blobs(const TouchGrid& grid, const ContactRules& rules, const TouchImage& image,
                   TouchContacts& contacts) {
  constexpr s32 kSmallest = 660, kBase = 440;
  for (TouchBlob& blob : contacts.live_blobs()) {
    if (!blob.size) continue;
    locate_blob(grid, image, blob);
    blob.shape = tulvo_blob_moments(grid, image, blob);
    const s32 extent = static_cast<s16>(isqrt_u32(static_cast<u32>(blob.shape.minor * blob.shape.major)));
    blob.density = static_cast<s16>(blob.strength * 400 / (std::max(extent, kSmallest) - kBase));
    blob.edges = touched_edges(grid, image, blob);
    blob.weakness_score = weakness_score(grid, blob);
    blob.width_score = width_score(rules, blob);
  }
}
