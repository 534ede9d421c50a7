#include "hub/motion/maths/spectra.h"

constinit SpectrumConsumers motion_spectra;

void QVRSpectra::compute(const QVRAxisWindows& of) {
  axes = &of;
  QVR_spectrum_magnitude(x, of.axes[0]);
  QVR_spectrum_magnitude(y, of.axes[1]);
  QVR_spectrum_magnitude(z, of.axes[2]);
  for (u32 k = 0; k < kSpectrumBinCount; ++k) sum[k] = x[k] + y[k] + z[k];
}

void SpectrumConsumers::deliver_spectra(const QVRAxisWindows& axes) {
  const QVRSpectrumConsumer* wanting = first_;
  while (wanting && !wanting->wantsRate(axes.rateHz)) wanting = wanting->next_;
  if (!wanting) return;
  spectra_.compute(axes);
  for (QVRSpectrumConsumer* consumer = first_; consumer; consumer = consumer->next_)
    consumer->consumeSpectra(spectra_);
}
