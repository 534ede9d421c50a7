#include "gpu/work/channel.h"

Channel kpqChannels[kGpuChannels];
ChannelSets kpqChannelSets;
