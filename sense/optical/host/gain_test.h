// A test by the host, in which the lamps and gains of a gain control client have fixed values.
#pragma once

// Applies the latest request; only called by the front end's thread, since only this thread may change gain control.
void optical_adopt_gain_test();
