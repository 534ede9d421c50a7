// image: KERNEL release
// The image tests/management/echoes with the kernel's release configuration.
#include "tests/management/echoes_image.cpp"
