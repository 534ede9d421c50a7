#include "tools/make_touch_weights/benefit.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>
#include <vector>

#include "sense/touch/contacts/kernel.h"
#include "tools/make_touch_weights/frames.h"

namespace {
// Returns the contacts of a single frame, without any knowledge of earlier ones.
std::vector<TouchTrack> contacts_in(const TouchGrid& grid, const s16 (&nodes)[kCleanGlassNodeCount]) {
  constexpr ContactRules kRules{.min_peak = kMinPeak,
                                .min_edge_peak = kMinEdgePeak,
                                .score = nullptr,
                                .is_settled = [](const TouchTrack&) { return true; },
                                .is_fading = [](const TouchTrack&) { return false; },
                                .min_density = 153};
  static ContactSearchState<kCleanGlassRowCount + 2> memory;
  tulvo_state_reset(memory);
  TouchFrame frame{image_of(grid, nodes), {}, false};
  begin_frame(1, memory.record.timing, memory.record.contacts);
  tulvo_signal_kernel(grid, kRules, frame, memory);
  std::vector<TouchTrack> contacts;
  for (const TouchTrack& track : memory.record.contacts.live_tracks())
    if (track.slot) contacts.push_back(track);
  return contacts;
}

class ContactErrors {
 public:
  // Compares the contacts in `nodes` with those in the frame without noise, which are `all_wanted`.
  void add(const TouchGrid& grid, const s16 (&nodes)[kCleanGlassNodeCount], const FramePair& pair,
           std::span<const TouchTrack> all_wanted) {
    auto& [frames, squares, false_contacts] = pair.is_touched ? touched : untouched;
    ++frames;
    for (u32 i = 0; i < kCleanGlassNodeCount; ++i) squares += std::pow(nodes[i] - pair.clean[i], 2);
    auto found = contacts_in(grid, nodes);
    const double pitch = grid.position({3, 3}).x - grid.position({3, 2}).x;
    for (const TouchTrack& wanted : all_wanted) {
      const auto distance = [&](const TouchTrack& contact) {  // in nodes
        return std::hypot(contact.position.x - wanted.position.x, contact.position.y - wanted.position.y) /
               pitch;
      };
      ++contacts_;
      const auto nearest = std::ranges::min_element(found, {}, distance);
      if (nearest == found.end() || distance(*nearest) > 1) {
        ++lost_;
        continue;
      }
      distances_ += std::pow(distance(*nearest), 2);
      strengths_ += std::pow(1.0 * nearest->strength / wanted.strength - 1, 2);
      lengths_ += std::pow((nearest->shape.major - wanted.shape.major) / 100.0, 2);
      found.erase(nearest);
    }
    false_contacts += static_cast<double>(found.size());
  }

  double position() const { return std::sqrt(distances_ / (contacts_ - lost_)); }
  double mean_strength_error() const { return 100 * std::sqrt(strengths_ / (contacts_ - lost_)); }
  double length() const { return std::sqrt(lengths_ / (contacts_ - lost_)); }
  double lost_contact_rate() const { return 1000 * lost_ / contacts_; }
  double false_contacts() const { return touched.false_contacts + untouched.false_contacts; }

  struct Group {
    double frames = 0, squares = 0, false_contacts = 0;

    double noise() const { return std::sqrt(squares / frames / kCleanGlassNodeCount); }
    double false_contact_rate() const { return 1000 * false_contacts / frames; }
  } touched, untouched;

 private:
  double contacts_ = 0, lost_ = 0, distances_ = 0, strengths_ = 0, lengths_ = 0;
};

struct FilterComparison {
  ContactErrors without;
  std::vector<ContactErrors> with;  // for each of the compared weights
};
FilterComparison compare(std::span<const FrameDenoisingWeights> all, double pitch, u32 seed) {
  constexpr u32 kFrames = 200'000;
  const DistanceOnGlass length{static_cast<s32>(std::lround(pitch * 100)), 100};
  const TouchGrid grid =
      grid_from_geometry({.row = length, .column = length, .bottom = length, .top = length, .side = length});
  FrameSource source(pitch, seed);
  FilterComparison errors{.without = {}, .with = std::vector<ContactErrors>(all.size())};
  for (u32 i = 0; i < kFrames; ++i) {
    const FramePair pair = source.next();
    const auto wanted = contacts_in(grid, pair.clean);
    errors.without.add(grid, pair.noisy, pair, wanted);
    for (std::size_t j = 0; j < all.size(); ++j) {
      s16 nodes[kCleanGlassNodeCount];
      std::ranges::copy(pair.noisy, nodes);
      denoise_frame(all[j], nodes);
      errors.with[j].add(grid, nodes, pair, wanted);
    }
  }
  return errors;
}

// Returns weights with which the network subtracts only this share of the noise that it detects. The smaller the share,
// the fewer contacts are lost, and the more false contacts remain.
FrameDenoisingWeights scaled(FrameDenoisingWeights weights, float share) {
  for (float& value : weights.mixing4) value *= share;
  weights.bias4 *= share;
  return weights;
}
}  // namespace

// Leaves a reserve, since the number of lost contacts also depends on the compared frames.
FrameDenoisingWeights best_of(std::span<const FrameDenoisingWeights> trained, double pitch, u32 seed) {
  constexpr double kAllowed = 0.97;
  std::vector<FrameDenoisingWeights> candidates;
  for (const FrameDenoisingWeights& weights : trained)
    for (s32 percent = 75; percent <= 105; percent += 5)
      candidates.push_back(scaled(weights, static_cast<float>(percent) / 100));
  const FilterComparison errors = compare(candidates, pitch, seed);
  const auto rank = [&](const ContactErrors& each) {
    return std::pair(std::max(each.lost_contact_rate(), kAllowed * errors.without.lost_contact_rate()),
                     each.false_contacts());
  };
  return candidates[static_cast<std::size_t>(std::ranges::min_element(errors.with, {}, rank) -
                                             errors.with.begin())];
}

void print_effect_on_contacts(const FrameDenoisingWeights& weights, double pitch, u32 seed) {
  const FilterComparison errors = compare({&weights, 1}, pitch, seed);
  const ContactErrors &before = errors.without, &after = errors.with[0];
  const auto print = [](const char* name, double without, double with) {
    std::fprintf(stderr, "%-50s %8.3g %8.3g\n", name, without, with);
  };
  std::fprintf(stderr, "\nGlass with a node every %g mm                        without     with\n", pitch);
  print("noise of the untouched glass, in counts", before.untouched.noise(), after.untouched.noise());
  print("noise of the touched glass, in counts", before.touched.noise(), after.touched.noise());
  print("false contacts in 1000 untouched frames", before.untouched.false_contact_rate(),
        after.untouched.false_contact_rate());
  print("false contacts in 1000 touched frames", before.touched.false_contact_rate(),
        after.touched.false_contact_rate());
  print("lost contacts of 1000", before.lost_contact_rate(), after.lost_contact_rate());
  print("error of the position, in nodes", before.position(), after.position());
  print("error of the strength, in percent", before.mean_strength_error(), after.mean_strength_error());
  print("error of the length, in millimetres", before.length(), after.length());
}
