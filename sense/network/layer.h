// A layer reads its bottoms and writes its tops, whose extents are right already. All kinds of layers derive from this.
//
// They compute on the thread of their caller and keep nothing between runs. What is wrong with the data they tell on the
// console, and go on.
#pragma once
#include "sense/network/blob.h"

class nn_layer {
 public:
  // The context is a word of the network that is 0 at each call.
  virtual void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) = 0;
};
