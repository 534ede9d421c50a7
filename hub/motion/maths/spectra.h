// The spectra of a movement, for all who ask for them.
#pragma once
#include "hub/motion/maths/spectrum.h"

struct QVRSpectra {
  void compute(const QVRAxisWindows& of);

  const QVRAxisWindows* axes = nullptr;  // whose spectra they are
  Spectrum x{}, y{}, z{}, sum{};
};

// Who wants spectra of some rate also gets those that others want, and looks at `axes->rateHz`.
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
  constexpr void attach(QVRSpectrumConsumer& consumer) {  // for good
    consumer.next_ = first_;
    first_ = &consumer;
  }
  void distribute(const QVRAxisWindows& axes);

 private:
  QVRSpectrumConsumer* first_ = nullptr;
  QVRSpectra spectra_;  // too much for a stack
};

extern SpectrumConsumers motion_spectra;  // of the wearer's movement, each 2.56 seconds
