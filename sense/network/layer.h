// Base class of all layers. A layer reads its input blobs (bottoms) and writes its output blobs (tops), whose
// dimensions are already set.
//
// Layers run on the caller's thread and store nothing between runs. They report invalid data on the console and
// continue.
#pragma once
#include "sense/network/blob.h"

class nn_layer {
 public:
  // `context` points to a word that is 0 at the start of each layer. No layer uses it.
  virtual void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) = 0;
};
