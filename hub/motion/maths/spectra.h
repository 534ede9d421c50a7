// Computes the spectra of the wearer's movement, and distributes them to all consumers.
#pragma once
#include "hub/motion/maths/spectrum.h"

struct QVRSpectra {
  void compute(const QVRAxisWindows& of);

  const QVRAxisWindows* axes = nullptr;  // the samples from which the spectra were computed
  Spectrum x{}, y{}, z{}, sum{};
};

// A consumer of spectra. It also receives spectra of sample rates that only other consumers have requested, and must
// check `axes->rateHz`.
class QVRSpectrumConsumer {
 public:
  virtual bool wantsRate(u32 rateHz) const = 0;
  virtual void consumeSpectra(const QVRSpectra& spectra) = 0;

 protected:
  ~QVRSpectrumConsumer() = default;

 private:
  friend class SpectrumConsumers;
  QVRSpectrumConsumer* next_ = nullptr;
};

class SpectrumConsumers {
 public:
  constexpr void attach(QVRSpectrumConsumer& consumer) {  // consumers stay attached permanently
    consumer.next_ = first_;
    first_ = &consumer;
  }
  void deliver_spectra(const QVRAxisWindows& axes);

 private:
  QVRSpectrumConsumer* first_ = nullptr;
  QVRSpectra spectra_;  // a member, because it is too large for the stack
};

extern SpectrumConsumers motion_spectra;  // spectra of the wearer's movement, every 2.56 seconds
