// needs: images/sensefw_wx72 images/sensefw_wx73 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// Sends random requests to a sensing image while chips restart and sensors fail. Afterwards, everything that the host
// receives must be the same as without those requests.
//
// By default, the tests try a few sequences of steps. A test that fails prints the command that leaves out all steps
// that do not matter. These variables choose other sequences:
//
//   IMAGE=sensefw_wx72   tests only this image
//   SEED=100 SEEDS=50    tries the sequences 100 to 149
//   REDUCE=1             leaves out steps of a sequence that fails, as long as it still fails, and prints the others
//   STEPS=steps.txt      performs the steps in a file, as REDUCE prints them
//
//   IMAGE=sensefw_wx72 SEED=117 REDUCE=1 build/tests/tests.sense.recovery --gtest_filter=Recovery*
#include <gtest/gtest.h>

#include <fstream>
#include <iostream>

#include "tests/sense/observed_watch.h"

namespace {
using Steps = std::vector<HostStep>;
using Texts = std::vector<std::string>;

const char* variable(const char* name, const char* otherwise = nullptr) {
  const char* const value = getenv(name);
  return value ? value : otherwise;
}

std::string lines(const auto& items) {
  std::ostringstream text;
  for (const auto& item : items) text << "  " << item << '\n';
  return text.str();
}

Texts differences(const ObservedWatch::Observations& wanted, const ObservedWatch::Observations& found) {
  const auto value_in = [](const ObservedWatch::Observations& all, const std::string& name) {
    const auto value = all.find(name);
    return value == all.end() ? 0 : value->second;
  };
  const auto tolerance = [](const std::string& name, double value) {
    if (name.ends_with(": load")) return 0.05 + 0.25 * value;
    return name.find(": reports") != name.npos ? std::max(2., 0.07 * value) : 0.1 + 0.01 * value;
  };
  ObservedWatch::Observations all = wanted;
  all.insert(found.begin(), found.end());
  Texts result;
  for (const auto& [name, any] : all) {
    // This report is not compared: it arrives only every eight seconds, several times at once, so how many arrive
    // depends on when the observation begins.
    constexpr std::string_view kSeldomReport = "optical 47";
    const double first = value_in(wanted, name), second = value_in(found, name);
    if (std::abs(first - second) <= tolerance(name, first) || name.ends_with(kSeldomReport)) continue;
    std::ostringstream text;
    text << name << ": " << second << " instead of " << first;
    result.push_back(text.str());
  }
  return result;
}

class Trial {
 public:
  explicit Trial(const std::string& image) : image_(image) {}
  virtual ~Trial() = default;

  virtual Steps steps(u32 seed) const = 0;

  // Performs the steps and returns what is wrong afterwards. If nothing is wrong, the next sequence continues with the
  // same watch.
  Texts failures(const Steps& steps) {
    Texts result;
    try {
      ObservedWatch& watch = this->watch();
      watch.perform(steps);
      result = find_deviations(watch);
      result.insert(result.begin(), watch.refusals.begin(), watch.refusals.end());
    } catch (const std::exception& error) {
      result = {std::string("stopped: ") + error.what()};
    }
    if (!result.empty()) watch_.reset();
    return result;
  }

  // Removes steps that are not necessary to cause the given failure.
  Steps shorten(Steps steps, const std::string& failure) {
    const std::string subject = failure.substr(0, failure.find(':'));
    const auto still_fails = [&](const Steps& some) {
      return std::ranges::any_of(failures(some),
                                 [&](const std::string& text) { return text.starts_with(subject); });
    };
    for (std::size_t part = steps.size() / 2; part; part /= 2)
      for (std::size_t at = 0; at < steps.size();) {
        Steps fewer(steps.begin(), steps.begin() + static_cast<std::ptrdiff_t>(at));
        const std::size_t next = std::min(at + part, steps.size());
        fewer.insert(fewer.end(), steps.begin() + static_cast<std::ptrdiff_t>(next), steps.end());
        if (still_fails(fewer))
          steps = std::move(fewer);
        else
          at = next;
      }
    return steps;
  }

  void reset() { watch_.reset(); }

 protected:
  virtual void prepare(ObservedWatch&) {}  // called after each start of a watch
  virtual Texts find_deviations(
      ObservedWatch& watch) const = 0;  // called after the steps; returns what is wrong

  ObservedWatch& watch() {
    if (!watch_) {
      watch_ = std::make_unique<ObservedWatch>(image_);
      prepare(*watch_);
    }
    return *watch_;
  }

 private:
  const std::string image_;
  std::unique_ptr<ObservedWatch> watch_;
};

// Sends requests of all kinds. After the host has restored the settings, every function must work as after a fresh
// start.
class RecoveryTrial final : public Trial {
 public:
  explicit RecoveryTrial(const std::string& image) : Trial(image) {
    settings_ = watch().read_settings();
    watch().restore(settings_);
    wanted_ = watch().use_everything();
    EXPECT_EQ(watch().refusals, Texts()) << "after a fresh start";
  }
  Steps steps(u32 seed) const override { return StepGenerator(seed, settings_).any(60); }

 private:
  Texts find_deviations(ObservedWatch& watch) const override {
    watch.refusals.clear();  // the firmware may refuse requests while the host controls the chips directly
    watch.restore(settings_);
    const Texts result = differences(wanted_, watch.use_everything());
    watch.expect_settings(settings_);
    return result;
  }

  ObservedWatch::Settings settings_;
  ObservedWatch::Observations wanted_;
};

// Changes modes and starts episodes and tests in random order. The modes that are selected at the end must then work as
// if the host had selected only them, with a pause after each. When all modes are off, nothing may run.
class ModesTrial final : public Trial {
 public:
  using Trial::Trial;
  Steps steps(u32 seed) const override { return StepGenerator(seed, {}).modes(20); }

 private:
  void prepare(ObservedWatch& watch) override { watch.shorten_episodes(); }
  Texts find_deviations(ObservedWatch& watch) const override {
    constexpr u8 kGainEpisodes = 0xC0, kRegularly = 3;
    watch.end_tests();
    watch.end_episodes();
    const auto found = watch.observe_modes();
    const auto modes = watch.modes();

    watch.set(kOptical, kGainEpisodes, {kRegularly});
    watch.run_for(2 * soc::kSecond);
    Texts result;
    for (const auto& [name, value] : watch.observe_rest()) {
      constexpr double kLoadOfTouch = 0.15;  // in percent
      if (value > (name.ends_with(": load") ? kLoadOfTouch : 0))
        result.push_back(name + " " + std::to_string(value));
    }

    watch.set(kOptical, kGainEpisodes, {0});
    watch.choose(modes);
    const Texts others = differences(watch.observe_modes(), found);
    result.insert(result.end(), others.begin(), others.end());
    watch.choose({});
    return result;
  }
};

Steps read_steps(const char* file) {
  Steps steps;
  std::ifstream in(file);
  for (std::string line; std::getline(in, line);) steps.push_back(read_step(line));
  return steps;
}

// Tries the sequences that the environment variables choose, or `usual_count` sequences.
void search(Trial& trial, const std::string& image, const char* filter, u32 usual_count) {
  const u32 first = static_cast<u32>(std::stoul(variable("SEED", "1")));
  const char* const count = variable("SEEDS", variable("SEED") ? "1" : nullptr);
  const u32 end = first + (count ? static_cast<u32>(std::stoul(count)) : usual_count);
  for (u32 seed = first; seed < end; ++seed) {
    const char* const file = variable("STEPS");
    const Steps steps = file ? read_steps(file) : trial.steps(seed);
    const Texts failures = trial.failures(steps);
    std::cout << image << " sequence " << seed << ": " << failures.size() << " failures" << std::endl;
    if (failures.empty()) continue;
    ADD_FAILURE() << lines(failures) << "To see which steps lead to it: IMAGE=" << image << " SEED=" << seed
                  << " REDUCE=1 build/tests/tests.sense.recovery --gtest_filter=" << filter;
    if (!variable("REDUCE")) continue;
    if (trial.failures(steps).empty()) {
      std::cout << "This sequence fails only after those before it.\n";
      continue;
    }
    const Steps shortest = trial.shorten(steps, failures[0]);
    trial.reset();
    std::cout << lines(shortest) << "lead to\n" << lines(trial.failures(shortest)) << std::flush;
  }
}

// Returns the image that the variable IMAGE chooses, or the test's usual ones.
Texts images(const Texts& usual) {
  const char* const image = variable("IMAGE");
  return image ? Texts{image} : usual;
}
std::string name_of(const testing::TestParamInfo<std::string>& info) { return info.param; }

struct Recovery : testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, Recovery, testing::ValuesIn(images({"sensefw_wx72", "sensefw_wx75"})), name_of);
TEST_P(Recovery, AllFunctionsWorkAfterRandomRequestsAndFailures) {
  RecoveryTrial trial(GetParam());
  search(trial, GetParam(), "Recovery*", 1);
}

struct SensingModes : testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, SensingModes,
                         testing::ValuesIn(images({"sensefw_wx73", "sensefw_wx74", "sensefw_wx76"})),
                         name_of);
TEST_P(SensingModes, DoNotDependOnEarlierModeChanges) {
  ModesTrial trial(GetParam());
  search(trial, GetParam(), "SensingModes*", 3);
}
}  // namespace
