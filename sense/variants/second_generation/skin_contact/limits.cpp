#include "sense/skin_contact/contact/contact_limits.h"

constinit const ContactLimits kContactLimits{.min_drive = 3394,
                                             .max_drive = 82'342,
                                             .min_per_gain = 60'000,
                                             .bright = 7'166'362,
                                             .bright_dark = 5'662'311,
                                             .range = {1'120'666, 0x28'8000},
                                             .doubtful = {94'868, 474'340, 5},
                                             .enough = {142'302, 711'510, 5},
                                             .min = {332'039, 1'660'195, 5},
                                             .own = {398'447, 1'992'235, 5},
                                             .enough_for_long = {616'644, 1'849'932, 3},
                                             .max_per_gain = 20,
                                             .ends_when_forced_once = false,
                                             .evaluates_last_frame = false};
