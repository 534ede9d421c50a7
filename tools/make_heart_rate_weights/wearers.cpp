#include "tools/make_heart_rate_weights/wearers.h"

#include <algorithm>
#include <array>

namespace {
constexpr u32 kSamplesPerFrame = kInputRows / kFramesPerSecond;
constexpr u32 kChannels = 2, kAxisCount = 3;
// Two further movements only shake the light sensor.
constexpr u32 kMovements = kAxisCount + 2;

struct Complex {
  Lanes real, imaginary;
  friend Complex operator*(const Complex& a, const Complex& b) {
    return {a.real * b.real - a.imaginary * b.imaginary, a.real * b.imaginary + a.imaginary * b.real};
  }
};
Complex unit_vector(Lanes turns) { return {cosine(turns), cosine(turns - 0.25f)}; }

template <u32 kCount>
std::array<RandomCurve, kCount> make_random_curves(Random& random, float seconds) {
  return [&]<u32... i>(std::integer_sequence<u32, i...>) {
    return std::array<RandomCurve, kCount>{((void)i, RandomCurve(random, seconds * kInputRows))...};
  }
  (std::make_integer_sequence<u32, kCount>());
}

// Values for each second, which change gradually.
class GradualValues {
 public:
  explicit GradualValues(u32 seconds) : values_(seconds + 1) {}
  Lanes& operator[](u32 second) { return values_[second]; }
  Lanes at_row(u32 row) const {
    const Lanes &last = values_[row / kInputRows], &next = values_[row / kInputRows + 1];
    return last + (next - last) * (static_cast<float>(row % kInputRows) / kInputRows);
  }

 private:
  std::vector<Lanes> values_;
};

class WearerSimulation {
 public:
  WearerSimulation(Random& random, u32 seconds, float hardness, const Population& population)
      : random_(random),
        seconds_(seconds),
        rows_(seconds * kInputRows),
        hardness_(hardness),
        population_(population) {}

  ExpectedResults run(HeartRateNetwork& inputs) {
    simulate_activities();
    beat();
    simulate_motion(inputs.motion());
    simulate_light(inputs.light());
    return std::move(truth_);
  }

 private:
  // What people do, one activity after the other. Athletes begin at rest and train at several speeds.
  void simulate_activities() {
    const LaneIntegers is_athlete = random_.mask_with_probability(population_.athletes);
    const Lanes rest_rate = random_.uniform(45, 100),
                max_rate = random_.uniform(population_.least_max_rate, 192);
    const LaneIntegers is_quick = random_.mask_with_probability(0.04f);
    const Lanes delay = random_.magnitude(8, 60);
    const Lanes share = 1 - exponential(-1 / (is_quick ? broadcast(0.3f) : delay));  // approached per second
    Lanes next_change = {}, wanted = {}, rate = {}, steps = {}, strength = {}, busy = {};
    LaneIntegers has_steps = {};
    for (u32 second = 0; second <= seconds_; ++second) {
      const LaneIntegers changes = next_change <= static_cast<float>(second);
      if (!second || total(changes ? broadcast(1) : Lanes{}) > 0) {
        const Lanes activity = second       ? random_.uniform(population_.least_activity, 1)
                               : is_athlete ? random_.uniform(0, 0.3f)
                                            : random_.uniform(0, 1);
        const Lanes effort = random_.uniform(0, 1);
        const LaneIntegers moves = activity > 0.35f, runs = activity > 0.7f;
        const LaneIntegers exercises =
            moves & (activity < (is_athlete ? broadcast(0.37f) : broadcast(0.45f)));

        // Two steps for each repetition of an exercise
        Lanes new_steps = random_.uniform(1.2f, 2.3f);
        new_steps = runs ? random_.uniform(2.1f, 3.3f) : new_steps;
        new_steps = runs & is_athlete ? random_.uniform(2.2f, 3.0f) : new_steps;
        new_steps = exercises ? random_.uniform(0.8f, 4.5f) : new_steps;

        Lanes usual = moves ? random_.uniform(65, 140) : random_.uniform(38, 115);
        usual = runs ? random_.uniform(95, 195) : usual;
        usual = random_.mask_with_probability(population_.fitting_rates) ? usual : random_.uniform(30, 192);
        // Some hearts beat with each step, or with each stride.
        const Lanes coincidence = random_.uniform(0, 1), difference = random_.normal();
        usual = coincidence < population_.rates_like_steps ? 60 * new_steps + difference : usual;
        usual = coincidence > 1 - population_.rates_like_strides ? 30 * new_steps + difference : usual;
        if (population_.extreme_rates > 0) {
          const Lanes extreme =
              random_.mask_with_probability(0.7f) ? random_.uniform(165, 192) : random_.uniform(35, 65);
          usual = random_.mask_with_probability(population_.extreme_rates) ? extreme : usual;
        }
        const Lanes share_of_max = runs    ? 0.45f + 0.55f * effort
                                   : moves ? 0.1f + 0.45f * effort
                                           : 0.15f * effort;
        const Lanes trained = rest_rate + (max_rate - rest_rate) * share_of_max;

        const Lanes new_strength = runs ? random_.magnitude(0.3f, 4) : random_.magnitude(0.05f, 1.5f);
        const LaneIntegers gestures = (activity > 0.15f) & (activity < 0.35f);
        const Lanes duration = second
                                   ? random_.magnitude(population_.least_duration, population_.most_duration)
                                   : random_.magnitude(5, 150);
        const auto change = [&](auto& value, auto now) { value = changes ? now : value; };
        change(wanted, is_athlete ? trained : usual);
        change(steps, new_steps);
        change(strength, moves ? new_strength : Lanes{});
        change(busy, gestures ? broadcast(1) : broadcast(0.05f));
        change(next_change, static_cast<float>(second) + duration);
        has_steps = changes ? moves & ~exercises : has_steps;
        if (!second)
          rate = is_athlete ? wanted : wanted + random_.uniform(0, 1) * (random_.uniform(50, 170) - wanted);
      }
      rate += (wanted - rate) * share;
      rates_[second] = rate;
      strides_[second] = steps / 2;
      strength_[second] = strength;
      busy_[second] = busy;
      if (second < seconds_) truth_.steps[second] = has_steps ? 60 * steps : Lanes{};
    }

    // Some people take the watch off for a while.
    const Lanes length = static_cast<float>(seconds_) * broadcast(1),
                off = random_.uniform(-0.5f, 1) * length;
    const Lanes on = off + random_.magnitude(10, 200);
    const LaneIntegers takes_off = random_.mask_with_probability(0.15f);
    for (u32 second = 0; second < seconds_; ++second) {
      const Lanes time = broadcast(static_cast<float>(second));
      const LaneIntegers is_off = takes_off & (time > off) & (time < on);
      worn_[second] = is_off ? Lanes{} : broadcast(1);
    }
    worn_[seconds_] = worn_[seconds_ - 1];
  }

  void beat() {
    RandomCurve slow(random_, 12 * kInputRows), fast(random_, 1.2f * kInputRows),
        breath(random_, 8 * kInputRows);
    const Lanes slowly = random_.uniform(0, 2.5f), with_breath = random_.uniform(0, 6),
                quickly = random_.uniform(0, 4);
    const Lanes breaths = random_.magnitude(0.12f, 0.7f) / kInputRows;
    Lanes phase = random_.uniform(0, 1), breath_phase = random_.uniform(0, 1);
    std::vector<Lanes> sums(seconds_);
    for (u32 row = 0; row < rows_; ++row) {
      Lanes rate = rates_.at_row(row) + slowly * slow.step();
      breath_phase += breaths * exponential(0.15f * breath.step());
      breath_phase -= breath_phase > 1 ? broadcast(1) : Lanes{};
      breaths_[row] = cosine(breath_phase);
      // At rest, the rate changes with the breath.
      rate +=
          clamp_lanes(1.3f - rate / 120, 0.05f, 1) * (with_breath * breaths_[row] + quickly * fast.step());
      rate = clamp_lanes(rate, 30, 192.4f);
      phase += rate / (60 * kInputRows);
      phase -= phase > 1 ? broadcast(1) : Lanes{};
      beats_[row] = phase;
      sums[row / kInputRows] += rate / kInputRows;
    }
    constexpr u32 kAveraged = 6;
    for (u32 second = 0; second < seconds_; ++second) {
      Lanes sum = {};
      for (u32 i = 0; i < kAveraged; ++i) sum += sums[second - std::min(second, i)];
      truth_.heart_rates[second] = worn_[second] > 0.5f ? sum / kAveraged : Lanes{};
    }
  }

  void simulate_motion(SignalRows& motion) {
    constexpr u32 kHarmonics = 8;  // of a stride, which consists of two steps
    std::array<std::array<Complex, kHarmonics>, kMovements> factors;
    const Lanes decline = random_.uniform(0.05f, 0.85f), difference = random_.magnitude(0.02f, 2);
    const Lanes arm_swing = random_.magnitude(0.2f, 5);
    for (auto& movement : factors) {
      Lanes size = broadcast(1);
      for (u32 i = 0; i < kHarmonics; ++i) {
        const auto [real, imaginary] = unit_vector(random_.uniform(0, 1));
        // The left step differs little from the right one.
        const Lanes own = size * random_.magnitude(0.15f, 1) * (i % 2 ? broadcast(1) : difference) *
                          (i ? broadcast(1) : arm_swing);
        movement[i] = {own * real, own * imaginary};
        size *= decline;
      }
    }
    const Lanes slow = random_.magnitude(0.0003f, 0.02f), fast = random_.magnitude(0.0003f, 0.01f);
    const Lanes uneven = random_.uniform(0, 0.2f), turning = random_.uniform(0, 0.4f),
                fidgeting = random_.magnitude(0.01f, 0.4f);
    RandomCurve slow_pace(random_, 5 * kInputRows), fast_pace(random_, kInputRows),
        size(random_, 1.5f * kInputRows), burst(random_, 3 * kInputRows);
    auto drifts = make_random_curves<kAxisCount>(random_, 20),
         turns = make_random_curves<kAxisCount>(random_, 2),
         shakes = make_random_curves<kAxisCount>(random_, 0.25f),
         trembles = make_random_curves<kAxisCount>(random_, 0.09f);
    const std::array<Lanes, kAxisCount> posture{random_.normal(), random_.normal(), random_.normal()};
    Lanes phase = random_.uniform(0, 1);
    for (u32 row = 0; row < rows_; ++row) {
      phase += strides_.at_row(row) / kInputRows * (1 + slow * slow_pace.step() + fast * fast_pace.step());
      phase -= phase > 1 ? broadcast(1) : Lanes{};
      const Complex stride = unit_vector(phase);
      const Lanes strength = strength_.at_row(row) * (1 + uneven * size.step());
      Complex harmonic = stride;
      std::array<Lanes, kMovements> swing = {};
      for (u32 i = 0; i < kHarmonics; ++i) {
        for (u32 j = 0; j < kMovements; ++j)
          swing[j] += factors[j][i].real * harmonic.real - factors[j][i].imaginary * harmonic.imaginary;
        harmonic = harmonic * stride;
      }

      // Gestures turn the arm, so that gravity moves between the axes. Fidgeting is faster.
      const Lanes bursts = busy_.at_row(row) * max_of(burst.step(), Lanes{});
      std::array<Lanes, kAxisCount> direction;
      Lanes square = {};
      for (u32 i = 0; i < kAxisCount; ++i) {
        direction[i] = posture[i] + 0.2f * drifts[i].step() + turning * bursts * turns[i].step();
        square += direction[i] * direction[i];
      }
      const Lanes gravity = 1 / square_root(square + 1e-6f);
      for (u32 i = 0; i < kAxisCount; ++i)
        motion.row(row)[i] = gravity * direction[i] + strength * swing[i] + 0.003f * random_.normal() +
                             fidgeting * bursts * (shakes[i].step() + 0.5f * trembles[i].step());
      for (u32 i = 0; i < kMovements; ++i)
        movements_.row(row)[i] = i < kAxisCount ? motion.row(row)[i] : strength * swing[i];
    }
  }

  void simulate_light(SignalRows& light) {
    const auto artefacts = this->artefacts();
    constexpr u32 kHarmonics = 5;
    Lanes angles[kHarmonics], sizes[kHarmonics];
    const Lanes angle = random_.uniform(-0.5f, 0.5f), decline = random_.uniform(0.1f, 0.6f);
    Lanes size = broadcast(1);
    for (u32 i = 0; i < kHarmonics; ++i, size *= decline) {
      angles[i] = static_cast<float>(i) * angle + 0.08f * random_.normal();
      sizes[i] = i ? size * random_.magnitude(0.6f, 1.6f) : size;
    }
    const Lanes depth = random_.magnitude(0.001f, 0.02f), level = random_.magnitude(20, 150);
    const LaneIntegers is_inverted =
        random_.mask_with_probability(0.5f);  // some front ends report darkness instead of light
    const Lanes breathing = random_.magnitude(0.03f, 1), drifting = random_.magnitude(0.03f, 2),
                noise = random_.magnitude(0.003f, population_.most_noise),
                table = random_.magnitude(0.0001f, 1);
    RandomCurve slow_size(random_, 10 * kFramesPerSecond), fast_size(random_, 1.5f * kFramesPerSecond);
    std::vector<Lanes> strength(rows_ / kSamplesPerFrame), gain(strength.size());
    Lanes exponent = {};
    for (u32 frame = 0; frame < strength.size(); ++frame) {
      strength[frame] = exponential(0.25f * slow_size.step() + 0.1f * fast_size.step());
      exponent += random_.mask_with_probability(0.0005f) ? 0.1f * random_.normal() : Lanes{};
      gain[frame] = exponential(exponent);
    }

    for (u32 channel = 0; channel < kChannels; ++channel) {
      // The pulse has another shape in each channel.
      Complex factors[kHarmonics];
      for (u32 i = 0; i < kHarmonics; ++i) {
        factors[i] = unit_vector(angles[i] + 0.024f * static_cast<float>(i) * random_.normal());
        factors[i] = {factors[i].real * sizes[i], factors[i].imaginary * sizes[i]};
      }
      const Lanes own_depth = (is_inverted ? -depth : depth) * random_.magnitude(0.5f, 2);
      const Lanes own_level = level * random_.magnitude(0.6f, 1.6f);
      RandomCurve drift(random_, 4 * kFramesPerSecond);
      LightSignalFilter filter;
      for (u32 frame = 0; frame < strength.size(); ++frame) {
        const u32 row = frame * kSamplesPerFrame + kSamplesPerFrame - 1;
        const Lanes worn = worn_[row / kInputRows];
        const Complex beat = unit_vector(beats_[row]);
        Complex harmonic = beat;
        Lanes pulse = {};
        for (const Complex& factor : factors) {
          pulse += factor.real * harmonic.real - factor.imaginary * harmonic.imaginary;
          harmonic = harmonic * beat;
        }
        const Lanes disturbance = artefacts[frame * kChannels + channel] + breathing * breaths_[row] +
                                  drifting * drift.step() + noise * random_.normal();
        const Lanes change = own_depth * (pulse * strength[frame] * worn + hardness_ * disturbance);
        const Lanes seen =
            own_level * gain[frame] * (worn > 0.5f ? broadcast(1) : table) * (1 + hyperbolic_tangent(change));
        for (u32 i = 0; i < kSamplesPerFrame; ++i)
          light.row(frame * kSamplesPerFrame + i)[channel] = filter.step(seen);
      }
    }
  }

  // Movements reach the light through random linear filters. The skin often follows only slow movements. The artefact
  // of regular steps is then as pure and steady as a pulse. People at rest move a little, too.
  std::vector<Lanes> artefacts() {
    constexpr u32 kTaps = 24;
    Lanes kernels[kChannels][kAxisCount][kTaps];
    const Lanes difference = random_.magnitude(0.1f, 3);  // between the channels
    for (u32 axis = 0; axis < kAxisCount; ++axis) {
      const Lanes duration = random_.magnitude(0.7f, 12);
      for (u32 i = 0; i < kTaps; ++i) {
        const Lanes common = random_.normal(), decay = exponential(-static_cast<float>(i) / duration);
        for (auto& kernel : kernels) kernel[axis][i] = (common + difference * random_.normal()) * decay;
      }
    }
    const Lanes cutoff = random_.magnitude(0.3f, 30), share = 1 - exponential(-6.28f / kInputRows * cutoff);
    std::vector<Lanes> seen(rows_ / kSamplesPerFrame * kChannels), result(seen.size());
    Lanes slow[kMovements] = {}, filtered[kChannels] = {}, moved = {}, seen_squares[kChannels] = {},
          squares[kChannels] = {};
    for (u32 i = 0; i < kAxisCount; ++i) slow[i] = movements_.row(0)[i];
    for (u32 row = 0; row < rows_; ++row) {
      for (u32 i = 0; i < kAxisCount; ++i) {  // removes gravity
        Lanes& value = movements_.row(row)[i];
        slow[i] += 0.01f * (value - slow[i]);
        value -= slow[i];
        moved += value * value;
      }
      if (row < kTaps) continue;
      for (u32 channel = 0; channel < kChannels; ++channel) {
        Lanes sum = {};
        for (u32 i = 0; i < kTaps; ++i)
          for (u32 axis = 0; axis < kAxisCount; ++axis)
            sum += kernels[channel][axis][i] * movements_.row(row - i)[axis];
        filtered[channel] += share * (sum - filtered[channel]);
        if (row % kSamplesPerFrame != kSamplesPerFrame - 1) continue;
        seen[row / kSamplesPerFrame * kChannels + channel] = filtered[channel];
        seen_squares[channel] += filtered[channel] * filtered[channel];
        const Lanes hidden = movements_.row(row)[kAxisCount + channel];
        squares[channel] += hidden * hidden;
      }
    }
    const float frames = static_cast<float>(rows_ / kSamplesPerFrame);
    const Lanes strength =
        random_.magnitude(population_.least_artefacts, population_.most_artefacts) *
        min_of(square_root(moved / (frames * kSamplesPerFrame * kAxisCount)) / 0.15f, broadcast(1));
    const Lanes loose = random_.uniform(0, population_.most_looseness);
    for (u32 channel = 0; channel < kChannels; ++channel) {
      RandomCurve curve(random_, 6 * kFramesPerSecond);
      const Lanes own = strength * random_.magnitude(0.6f, 1.6f);
      const Lanes factor = own / (square_root(seen_squares[channel] / frames) + 1e-6f);
      const Lanes hidden =
          own * random_.magnitude(0.02f, 1) / (square_root(squares[channel] / frames) + 1e-6f);
      for (u32 frame = 0; frame < rows_ / kSamplesPerFrame; ++frame) {
        const u32 at = frame * kChannels + channel, row = frame * kSamplesPerFrame + kSamplesPerFrame - 1;
        result[at] = exponential(loose * curve.step()) *
                     (factor * seen[at] + hidden * movements_.row(row)[kAxisCount + channel]);
      }
    }
    return result;
  }

  Random& random_;
  u32 seconds_, rows_;
  float hardness_;
  const Population& population_;
  ExpectedResults truth_{std::vector<Lanes>(seconds_), std::vector<Lanes>(seconds_)};
  GradualValues rates_{seconds_}, strides_{seconds_}, strength_{seconds_}, busy_{seconds_};
  std::vector<Lanes> worn_ = std::vector<Lanes>(seconds_ + 1);
  std::vector<Lanes> breaths_ = std::vector<Lanes>(rows_), beats_ = breaths_;
  SignalRows movements_{kMovements, rows_};
};
}  // namespace

ExpectedResults simulate_wearers(Random& random, u32 seconds, float hardness, HeartRateNetwork& inputs,
                                 const Population& population) {
  return WearerSimulation(random, seconds, hardness, population).run(inputs);
}

Lanes LightSignalFilter::step(Lanes light) {
  // The filters of sense/variants/first_generation/heart_rate/variance_arbiter.cpp
  constexpr struct {
    float inputs[3], outputs[2];
  } kFilters[kSectionCount] = {
      {{0.95166707f, -1.903334141f, 0.95166707f}, {-1.900996685f, 0.905671597f}},
      {{0.000168582f, 0.000337164f, 0.000168582f}, {-0.466459364f, 0}},
      {{1, 2, 1}, {-0.970518291f, 0.266656846f}},
      {{1, 2, 1}, {-1.09406805f, 0.427905947f}},
      {{1, 1, 0}, {-1.340700746f, 0.749794722f}},
  };
  for (u32 i = 0; i < kSectionCount; ++i) {
    const auto& [inputs, outputs] = kFilters[i];
    Lanes(&last)[2] = last_[i];
    const Lanes result = inputs[0] * light + last[0];
    last[0] = inputs[1] * light - outputs[0] * result + last[1];
    last[1] = inputs[2] * light - outputs[1] * result;
    light = result;
  }
  return light;
}
