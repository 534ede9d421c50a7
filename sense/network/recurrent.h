// A long short-term memory (LSTM) that processes a sequence.
#pragma once
#include "sense/network/activation.h"
#include "sense/network/dense.h"

struct nn_recurrent_parameters {
  u32 cell_type = 0;  // only 0 is supported; other types stop the image
  nn_act act_cell{nn_act::scaled_tanh, 1, 1}, act_gate{nn_act::sigmoid, 1, 1};
  u32 hidden = 512, input_size = 0;
  float forget_bias = 1;
  bool halt_flag = false;  // not supported; stops the image
  bool forget_bias_on = false;
  u32 stack_count = 0;     // must be 1
  bool all_steps = false;  // the output contains the states of all steps instead of only the last one
  bool bidirectional = false;
  // Selects the dimensions of a sequence's blob:
  //            features                     batches    steps
  //   true     width                        height     channels
  //   false    width * height * channels    n_batch    seq_len
  bool layout = false;
};

// Inputs (bottoms): the sequence, the initial hidden state and the initial cell state. Outputs (tops): the hidden
// states, the final hidden state and the final cell state. Without outputs for the final states, the layer ignores the
// initial states and begins with zeros.
//
// The layer uses the memory after its output's data as working memory, see kScratch.
class nn_recurrent : public nn_layer {
 public:
  enum Direction { forward, backward };

  explicit nn_recurrent(const nn_recurrent_parameters& parameters = {});
  void run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) override;

  // Dense layers for the input and for the hidden state, indexed by Direction. Their outputs are, in this order, the
  // input gates, the forget gates, the output gates and the candidates for the cell state.
  std::array<nn_dense, 2> input_side, hidden_side;

 private:
  void prepare_scratch(const nn_blob& output);
  void load_states(const nn_blob_list& tops, const nn_blob_list& bottoms);
  nn_blob allocate(u32 features, u32 batches);
  void clear_states();
  void step(u64* context, Direction direction, u32 time, nn_blob& output, const nn_blob& input);
  void update_cell(u32 batch);
  void write_hidden_state(nn_blob& output, u32 position, u32 offset) const;

  struct SequenceShape {
    u32 features, batches, count;
    u32 size() const { return features * batches; }
  };
  SequenceShape sequence_shape(const nn_blob& blob) const;

  const nn_recurrent_parameters parameters_;
  nn_arena scratch_{};
  nn_blob gates_x_{}, gates_h_{}, step_input_{}, hidden_state_{}, cell_state_{};
};
