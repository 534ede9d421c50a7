#pragma once

void show_first_picture();  // the boot loader's, and how the host's driver takes over
