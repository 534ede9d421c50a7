// The host tests the lamps and gains of a client of gain control: they have the values of its request.
#pragma once

void optical_adopt_gain_test();  // the latest request; only the front end's thread may change gain control
