// The panel's brightness, as people see it.
#pragma once

// False: there is no panel, or nobody knows what to tell it. Waits for other services.
bool show_brightness(float nits);
