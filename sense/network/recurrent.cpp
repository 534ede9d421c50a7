#include "sense/network/recurrent.h"

#include <algorithm>

nn_recurrent::nn_recurrent(const nn_recurrent_parameters& parameters) : parameters_(parameters) {
  const auto& p = parameters;
  const auto side = [&](u32 inputs, bool has_bias) {
    return nn_dense({.out_features = 4 * p.hidden,
                     .in_features = inputs,
                     .has_bias = has_bias,
                     .by_last_axis = p.layout});
  };
  input_side.fill(side(p.input_size, true));
  hidden_side.fill(side(p.hidden, false));
}

nn_recurrent::SequenceShape nn_recurrent::sequence_shape(const nn_blob& blob) const {
  const nn_extents& shape = blob.shape;
  if (parameters_.layout) return {shape.width, shape.height, shape.channels};
  return {shape.width * shape.height * shape.channels, shape.n_batch, shape.seq_len};
}

void nn_recurrent::prepare_scratch(const nn_blob& output) {
  scratch_ = {};
  if (!output.data) return;
  scratch_.base = reinterpret_cast<u8*>(output.data);
  scratch_.used = nn_arena_align(nn_blob_bytes(&output));
  scratch_.capacity = scratch_.used + nn_arena_align(parameters_.input_size * sizeof(float)) +
                      10 * nn_arena_align(4 * parameters_.hidden * sizeof(float));
}

nn_blob nn_recurrent::allocate(u32 features, u32 batches) {
  nn_blob blob;
  nn_blob_alloc(
      &blob, &scratch_,
      parameters_.layout ? nn_extents{features, batches, 1, 1, 1} : nn_extents{1, 1, features, batches, 1});
  return blob;
}

void nn_recurrent::clear_states() {
  for (const nn_blob* const state : {&hidden_state_, &cell_state_})
    std::fill_n(state->data, nn_blob_count(state), 0.f);
}

void nn_recurrent::load_states(const nn_blob_list& tops, const nn_blob_list& bottoms) {
  if (tops.count == 3) {
    hidden_state_ = tops[1];
    cell_state_ = tops[2];
    std::copy_n(bottoms[1].data, nn_blob_count(&hidden_state_), hidden_state_.data);
    std::copy_n(bottoms[2].data, nn_blob_count(&cell_state_), cell_state_.data);
  } else {
    hidden_state_ = allocate(parameters_.hidden, 1);
    cell_state_ = allocate(parameters_.hidden, 1);
    clear_states();
  }
}

void nn_recurrent::run(u64* context, const nn_blob_list& tops, const nn_blob_list& bottoms) {
  const bool is_known = parameters_.cell_type == 0 && !parameters_.halt_flag && parameters_.stack_count == 1;
  if (!is_known || (tops.count != 1 && tops.count != 3)) __builtin_trap();
  nn_blob& output = tops[0];
  const nn_blob& input = bottoms[0];
  const SequenceShape steps = sequence_shape(input);
  prepare_scratch(output);
  load_states(tops, bottoms);
  gates_x_ = allocate(4 * parameters_.hidden, steps.batches);
  gates_h_ = allocate(4 * parameters_.hidden, steps.batches);
  step_input_ = allocate(parameters_.input_size, steps.batches);

  for (u32 time = 0; time < steps.count; ++time) step(context, forward, time, output, input);
  if (!parameters_.bidirectional) return;
  clear_states();
  for (u32 time = steps.count; time--;) step(context, backward, time, output, input);
}

void nn_recurrent::step(u64* context, Direction direction, u32 time, nn_blob& output, const nn_blob& input) {
  const u32 size = sequence_shape(input).size();
  std::copy_n(input.data + std::size_t{time} * size, size, step_input_.data);
  input_side[direction].run(context, {{&gates_x_}, 1}, {{&step_input_}, 1});
  hidden_side[direction].run(context, {{&gates_h_}, 1}, {{&hidden_state_}, 1});
  const u64 gates = nn_blob_count(&gates_x_);
  for (u64 i = 0; i < gates; ++i) gates_x_.data[i] += gates_h_.data[i];

  const u32 batches = sequence_shape(hidden_state_).batches;
  for (u32 batch = 0; batch < batches; ++batch) update_cell(batch);
  write_hidden_state(output, parameters_.all_steps ? time : 0,
                     direction == backward ? parameters_.hidden : 0);
}

void nn_recurrent::update_cell(u32 batch) {
  const u32 size = parameters_.hidden;
  float *const input = gates_x_.data + std::size_t{batch} * 4 * size, *const forget = input + size,
               *const out = forget + size, *const candidate = out + size;
  float *const cell = cell_state_.data + std::size_t{batch} * size, *const hidden = hidden_state_.data +
                                                                                    std::size_t{batch} * size;
  if (parameters_.forget_bias_on) {
    for (u32 k = 0; k < size; ++k) forget[k] += parameters_.forget_bias;
  }
  nn_activation_by_kind(candidate, candidate, size, parameters_.act_cell);
  nn_activation_by_kind(input, input, 3 * size, parameters_.act_gate);
  for (u32 k = 0; k < size; ++k) cell[k] = forget[k] * cell[k] + input[k] * candidate[k];
  nn_activation_by_kind(cell, hidden, size, parameters_.act_cell);
  for (u32 k = 0; k < size; ++k) hidden[k] *= out[k];
}

void nn_recurrent::write_hidden_state(nn_blob& output, u32 position, u32 offset) const {
  const SequenceShape to = sequence_shape(output), from = sequence_shape(hidden_state_);
  float* const out = output.data + std::size_t{position} * to.size() + offset;
  if (to.batches < 2 || from.features == to.features) {
    std::copy_n(hidden_state_.data, nn_blob_count(&hidden_state_), out);
    return;
  }
  for (u32 batch = 0; batch < from.batches; ++batch)
    std::copy_n(hidden_state_.data + std::size_t{batch} * from.features, from.features,
                out + std::size_t{batch} * to.features);
}
