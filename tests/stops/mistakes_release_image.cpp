// image: KERNEL release
#include "tests/stops/mistakes_image.cpp"
