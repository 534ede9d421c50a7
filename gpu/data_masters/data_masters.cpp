#include "gpu/data_masters/compute/compute.h"
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/vertex/vertex.h"

constinit VertexMaster kpqVertex;
constinit PixelMaster kpqPixel;
constinit ComputeMaster kpqCompute;
DataMaster* const kpqDataMasters[kDataMasterCount] = {&kpqVertex, &kpqPixel, &kpqCompute};
