#include "gpu/data_masters/compute/compute.h"
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/vertex/vertex.h"

constinit Vertex kpqVertex;
constinit Pixel kpqPixel;
constinit Compute kpqCompute;
DataMaster* const kpqDataMasters[kDataMasterCount] = {&kpqVertex, &kpqPixel, &kpqCompute};
