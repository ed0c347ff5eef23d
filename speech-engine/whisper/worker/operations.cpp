/** Two steps for which Whisper's own code takes one number after the other. */
#include <vec.h>

#if defined(__AVX2__) && defined(__FMA__) && defined(__F16C__)
#include "lanes.h"
#include <algorithm>
#include <cmath>

static void findLargest(int count, float *to, const float *from) {
  float largest[LANES], *const end = largest + LANES;
  std::fill(largest, end, -INFINITY);
  int index = 0;
  Floats found = load(largest);
  for (; index + LANES <= count; index += LANES) found = larger(found, load(from + index));
  store(largest, found);
  for (; index < count; index++) largest[0] = std::max(largest[0], from[index]);
  *to = *std::max_element(largest, end);
}

/** x / (1 + e^-2u) with u = √(2/π) (x + 0.044715 x³): the same as x (1 + tanh u) / 2. */
static Floats gelu(Floats x) {
  const Floats factor = addProduct(all(-1.5957691f), multiply(x, x), all(-0.07135481f));
  const Floats power = ggml_v_expf(multiply(x, factor));
  return divide(x, addProduct(all(1.0f), all(1.0f), power));
}

static void makeGelu(int count, float *to, const float *from) {
  int index = 0;
  for (; index + LANES <= count; index += LANES) store(to + index, gelu(load(from + index)));
  if (index == count) return;
  float rest[LANES] = {};
  std::copy(from + index, from + count, rest);
  store(rest, gelu(load(rest)));
  std::copy_n(rest, count - index, to + index);
}

#define ggml_vec_max_f32 findLargest
#define ggml_vec_gelu_f32 makeGelu
#endif

#include <ops.cpp>
