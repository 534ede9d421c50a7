// image: KERNEL release
// The image tests/stops/mistakes with the kernel's release configuration.
#include "tests/stops/mistakes_image.cpp"
