#include "sense/kelsund_chip/lines.h"

constinit const KelsundLineConfig kelsund_lines[kKelsundLineCount] = {
    {113, KelsundLineConfig::configured_and_driven},
    {41, KelsundLineConfig::driven},
    {112, KelsundLineConfig::driven},
    {57, KelsundLineConfig::driven},
    {95, KelsundLineConfig::input_if_low}};
