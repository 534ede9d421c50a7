#include "sense/skin_contact/contact/contact_limits.h"

constinit const ContactLimits kContactLimits{.min_drive = 281,
                                             .max_drive = 10'672,
                                             .min_per_gain = 0,
                                             .bright = 6'240'919,
                                             .bright_dark = 4'931'097,
                                             .range = {333'876, 2'953'522},
                                             .doubtful = {77'500, 465'000, 6},
                                             .enough = {116'250, 697'500, 6},
                                             .min = {271'250, 1'627'500, 6},
                                             .own = {325'500, 1'953'000, 6},
                                             .enough_for_long = {503'750, 1'511'250, 3},
                                             .max_per_gain = 24,
                                             .ends_when_forced_once = true,
                                             .evaluates_last_frame = true};
