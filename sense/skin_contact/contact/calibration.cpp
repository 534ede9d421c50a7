#include "sense/skin_contact/contact/calibration.h"

alignas(float) u8 contact_calibration[728];
