// What the network achieves.
#pragma once
#include "tools/make_heart_rate_weights/wearers.h"

class TestResults {
 public:
  // Adds the estimates of a network for 16 people.
  void add(const HeartRateNetwork&, const ExpectedResults&);
  void add(const TestResults&);
  void print() const;  // to the standard error output

 private:
  enum Activity : u32 { kWalking, kRunning, kNoSteps, kNotWorn, kActivityCount };
  struct Errors {
    u32 estimates = 0, accepted = 0, wrong = 0;  // wrong: accepted with an error of more than 10 per minute
    double sum = 0, accepted_sum = 0;
  };
  static void print(const char* activity, const Errors&);
  Errors errors_[kActivityCount];
};
