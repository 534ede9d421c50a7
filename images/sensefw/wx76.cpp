#include "sense/kelsund_chip/lines.h"

constinit const KelsundLineUse kelsund_lines[kKelsundLines] = {{113, KelsundLineUse::configured_and_driven},
                                                               {41, KelsundLineUse::driven},
                                                               {112, KelsundLineUse::driven},
                                                               {57, KelsundLineUse::driven},
                                                               {95, KelsundLineUse::own_function}};
