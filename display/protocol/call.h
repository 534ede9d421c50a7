// A call between the host's display driver and this firmware, declared by its signature:
//
//   constexpr Call<'A409', CallStatus(u32 swap_id, u32 layer)> swap_signal;
//
// The called side uses `serve` and the calling side `invoke`, so no record is packed by hand:
//
//   swap_signal.serve(input, output, [&](u32 swap_id, u32 layer) { return framebuffer.swap_signal(swap_id, layer); })
//   const CallStatus code = swap_signal.invoke(transmit, swap_id, layer);
//
// Fields have no gaps between them. The input consists of the arguments, followed by a byte for each pointer that shows
// whether it is null. The output consists of the data that the pointers refer to, followed by the result. By argument
// type:
//
//   T          a value, in
//   const T&   a record, in; used without copying
//   const T*   the same, or null
//   T&         a large record, out
//   T*         in and out, or null
//   Out<T>     out only, or null
//   InOut<T>   in and out
#pragma once
#include <array>
#include <cstring>
#include <tuple>
#include <utility>
#include <vector>

#include "common/reader.h"
#include "common/writer.h"

template <typename T>
struct Out {
  T* to;
};
template <typename T>
struct InOut {
  T* to;
};

template <typename T>
T read_value(Reader& reader) {
  if constexpr (std::is_same_v<T, bool>)
    return reader.read<u8>() != 0;
  else
    return reader.read<T>();
}

// Marshaller<T> transfers an argument of type T. The side that makes a call only uses the static functions. The side
// that handles the call creates an object for each argument, which stores the argument until the call has ended.
// InputMarshaller contains the functions for arguments that return nothing to the caller.
struct InputMarshaller {
  static constexpr std::size_t kOutputSize = 0;
  template <typename T>
  static void write_null_flag(Writer&, const T&) {}
  template <typename T>
  static void read_result(Reader&, const T&) {}
  void read_null_flag(Reader&) {}
  void write_result(Writer&) const {}
};

template <typename T>
struct Marshaller : InputMarshaller {
  static constexpr std::size_t kInputSize = sizeof(T);
  static void write_argument(Writer& input, const T& value) { input.write(value); }

  explicit Marshaller(Reader& input) : value(read_value<T>(input)) {}
  T argument() const { return value; }
  T value;
};

template <typename T>
struct Marshaller<const T&> : InputMarshaller {
  static_assert(alignof(T) == 1, "records lie anywhere");
  static constexpr std::size_t kInputSize = sizeof(T);
  static void write_argument(Writer& input, const T& record) { input.write(record); }

  explicit Marshaller(Reader& input)
      : record(reinterpret_cast<const T*>(input.read_bytes(sizeof(T)).data())) {}
  const T& argument() const { return *record; }
  const T* record;
};

template <typename T>
struct Marshaller<T&> {
  static_assert(alignof(T) == 1, "records lie anywhere");
  static constexpr std::size_t kInputSize = 0, kOutputSize = sizeof(T);
  static void write_argument(Writer&, const T&) {}
  static void write_null_flag(Writer&, const T&) {}
  static void read_result(Reader& output, T& record) {
    if (const auto bytes = output.read_bytes(sizeof(T)); bytes.size() == sizeof(T))
      std::memcpy(&record, bytes.data(), sizeof(T));
  }

  explicit Marshaller(Reader&) {}
  T& argument() { return record[0]; }
  void read_null_flag(Reader&) {}
  void write_result(Writer& output) const { output.write(record[0]); }
  std::vector<T> record = std::vector<T>(1);  // allocated, because the stack is too small for it
};

template <typename T>
struct Marshaller<const T*> : Marshaller<const T&> {
  static constexpr std::size_t kInputSize = sizeof(T) + 1;
  static void write_argument(Writer& input, const T* record) {
    if (record)
      input.write(*record);
    else
      input.skip(sizeof(T));
  }
  static void write_null_flag(Writer& input, const T* record) { input.write(record == nullptr); }

  using Marshaller<const T&>::Marshaller;
  void read_null_flag(Reader& input) {
    if (read_value<bool>(input)) this->record = nullptr;
  }
  const T* argument() const { return this->record; }
};

template <typename T>
struct Marshaller<T*> {
  static constexpr std::size_t kInputSize = sizeof(T) + 1, kOutputSize = sizeof(T);
  static void write_argument(Writer& input, const T* value) {
    if (value)
      input.write(*value);
    else
      input.skip(sizeof(T));
  }
  static void write_null_flag(Writer& input, const T* value) { input.write(value == nullptr); }
  static void read_result(Reader& output, T* value) {
    const T result = read_value<T>(output);
    if (value) *value = result;
  }

  explicit Marshaller(Reader& input) : value(read_value<T>(input)) {}
  explicit Marshaller(const T& value) : value(value) {}
  void read_null_flag(Reader& input) { is_null = read_value<bool>(input); }
  T* argument() { return is_null ? nullptr : &value; }
  void write_result(Writer& output) const {
    if (is_null)
      output.skip(sizeof(T));
    else
      output.write(value);
  }
  T value;
  bool is_null = false;
};

template <typename T>
struct Marshaller<Out<T>> : Marshaller<T*> {
  static constexpr std::size_t kInputSize = 1;
  static void write_argument(Writer&, Out<T>) {}
  static void write_null_flag(Writer& input, Out<T> value) {
    Marshaller<T*>::write_null_flag(input, value.to);
  }
  static void read_result(Reader& output, Out<T> value) { Marshaller<T*>::read_result(output, value.to); }

  explicit Marshaller(Reader&) : Marshaller<T*>(T{}) {}
  Out<T> argument() { return {Marshaller<T*>::argument()}; }
};

template <typename T>
struct Marshaller<InOut<T>> : Marshaller<T*> {
  static constexpr std::size_t kInputSize = sizeof(T);
  static void write_argument(Writer& input, InOut<T> value) { input.write(*value.to); }
  static void write_null_flag(Writer&, InOut<T>) {}
  static void read_result(Reader& output, InOut<T> value) { Marshaller<T*>::read_result(output, value.to); }

  using Marshaller<T*>::Marshaller;
  void read_null_flag(Reader&) {}
  InOut<T> argument() { return {Marshaller<T*>::argument()}; }
};

// A record that is initialized with zeros. It is allocated on the heap, because stacks are small.
template <std::size_t length>
struct HeapAllocatedRecord : std::vector<u8> {
  HeapAllocatedRecord() : vector(length) {}
};
template <std::size_t length>
using RecordBuffer = std::conditional_t<(length > 512), HeapAllocatedRecord<length>, std::array<u8, length>>;

template <typename Result>
constexpr std::size_t kResultSize = sizeof(Result);
template <>
inline constexpr std::size_t kResultSize<void> = 0;

template <u32 code, typename Signature>
struct Call;

template <u32 code, typename Result, typename... Arguments>
struct Call<code, Result(Arguments...)> {
  static constexpr u32 selector = code;

  // Records of calls from the firmware to the host are padded to whole words.
  static constexpr std::size_t record_size(std::size_t fields) {
    return code >> 24 == 'D' ? (fields + 3) / 4 * 4 : fields;
  }
  static constexpr std::size_t kFieldsSize = (std::size_t{0} + ... + Marshaller<Arguments>::kInputSize);
  static constexpr std::size_t kInputSize = record_size(kFieldsSize);
  static constexpr std::size_t kOutputSize =
      record_size((kResultSize<Result> + ... + Marshaller<Arguments>::kOutputSize));

  // Reads the arguments from `input`, calls `operation` and writes the results to `output`. Returns false and does
  // nothing if the sizes of the records are wrong.
  template <typename Operation>
  static bool serve(std::span<const u8> input, std::span<u8> output, Operation&& operation) {
    if (input.size() != kInputSize || output.size() != kOutputSize) return false;
    Reader reader(std::as_bytes(input));
    Writer writer(output);
    // The order of this list is the order in which the arguments are read.
    std::tuple<Marshaller<Arguments>...> arguments{Marshaller<Arguments>(reader)...};
    const auto write_result = [&](const auto&... each) { (each.write_result(writer), ...); };
    std::apply([&](auto&... each) { (each.read_null_flag(reader), ...); }, arguments);
    const auto perform = [&](auto&... each) -> Result {
      return static_cast<Result>(operation(each.argument()...));
    };
    if constexpr (std::is_void_v<Result>) {
      std::apply(perform, arguments);
      std::apply(write_result, arguments);
    } else {
      const Result result = std::apply(perform, arguments);
      std::apply(write_result, arguments);
      writer.write(result);
    }
    return true;
  }

  // Makes the call. `transmit` sends the input to the other side and fills the output.
  template <typename Transmit>
  static Result invoke(Transmit&& transmit, Arguments... arguments) {
    RecordBuffer<kOutputSize> output{};
    if constexpr (sizeof...(Arguments) == 1 && std::conjunction_v<std::is_reference<Arguments>...>) {
      static_assert(kInputSize == kFieldsSize,
                    "a record that is all of the input needs no copy, but its full size");
      (transmit(std::span(reinterpret_cast<const u8*>(&arguments), kInputSize), std::span<u8>(output)), ...);
    } else {
      RecordBuffer<kInputSize> input{};
      Writer writer(input);
      (Marshaller<Arguments>::write_argument(writer, arguments), ...);
      (Marshaller<Arguments>::write_null_flag(writer, arguments), ...);
      transmit(std::span<const u8>(input), std::span<u8>(output));
    }
    Reader reader(std::as_bytes(std::span(output)));
    (Marshaller<Arguments>::read_result(reader, arguments), ...);
    if constexpr (!std::is_void_v<Result>) return read_value<Result>(reader);
  }
};
