#include "gpu/work/channel.h"

Channel kpqChannels[kGpuChannelCount];
ChannelSets kpqChannelSets;
