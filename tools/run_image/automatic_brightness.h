#pragma once

// Shows the display's brightness while the ambient light changes, with a raised and a resting wrist.
void show_automatic_brightness();
