/**
 * The products of large matrices, which Whisper spends most of its time with, made for processors that multiply
 * sixteen or eight numbers at once. Whisper's own code does the others.
 */
#include <llamafile/sgemm.h>

#define llamafile_sgemm smallerProduct
#include <llamafile/sgemm.cpp>
#undef llamafile_sgemm

#if defined(__AVX2__) && defined(__FMA__) && defined(__F16C__)
#include "lanes.h"
#include <algorithm>
#include <vector>

namespace {

#ifdef __AVX512F__
const int COLUMNS = 12, BYTE_COLUMNS = 6;
#else
const int COLUMNS = 6, BYTE_COLUMNS = 3;
#endif
/** So many rows of the result are made at a time, for a few columns. */
const int ROWS = 2 * LANES;
const int BLOCK = QK8_0;

struct Range {
  int64_t start, end;
};

/** What one thread makes of the result: some of its rows or, when those are few, some of its columns. */
struct Share {
  Range rows, columns;
  Share(const ggml_compute_params *params, int64_t m, int64_t n, int width) : rows{0, m}, columns{0, n} {
    const auto part = [params](int64_t size, int unit) {
      const int64_t units = (size + unit - 1) / unit;
      const auto border = [=](int64_t thread) { return std::min(size, units * thread / params->nth * unit); };
      return Range{border(params->ith), border(params->ith + 1)};
    };
    const int64_t tiles = (m + ROWS - 1) / ROWS;
    if (tiles % params->nth == 0 || tiles >= 8 * params->nth) rows = part(m, ROWS);
    else columns = part(n, width);
  }
};

/** Memory that a thread keeps for its next product, one piece for each side. */
template <int Side> char *room(size_t bytes) {
  static thread_local std::vector<char> memory;
  const size_t edge = 64;
  if (memory.size() < bytes + edge) memory.resize(bytes + edge);
  return memory.data() + edge - (uintptr_t)memory.data() % edge;
}

/** Stores what is inside the result. */
inline void write(const Floats (&sums)[2], float *to, int64_t rows) {
  float values[ROWS];
  float *const whole = rows < ROWS ? values : to;
  store(whole, sums[0]);
  store(whole + LANES, sums[1]);
  if (rows < ROWS) std::copy_n(values, rows, to);
}

void widen(const ggml_fp16_t *from, int64_t count, float *to) {
  int64_t index = 0;
  for (; index + LANES <= count; index += LANES) store(to + index, widen(from + index));
  for (; index < count; index++) to[index] = GGML_CPU_FP16_TO_FP32(from[index]);
}
void widen(const float *from, int64_t count, float *to) { std::copy_n(from, count, to); }

/** `left` has ROWS numbers for each of `k` steps, `right` has its columns one after the other. */
void multiplyTile(const float *left, const float *right, int64_t stride, int64_t k, float *to, int64_t ldc,
                  int64_t rows, int64_t columns) {
  Floats sums[COLUMNS][2] = {};
  for (int64_t step = 0; step < k; step++) {
    const Floats first = load(left + step * ROWS), second = load(left + step * ROWS + LANES);
#pragma GCC unroll 12
    for (int column = 0; column < COLUMNS; column++) {
      const Floats value = all(right[column * stride + step]);
      sums[column][0] = addProduct(sums[column][0], first, value);
      sums[column][1] = addProduct(sums[column][1], second, value);
    }
  }
#pragma GCC unroll 12
  for (int column = 0; column < COLUMNS; column++)
    if (column < columns) write(sums[column], to + column * ldc, rows);
}

template <class Right>
void multiplyFloats(const Share &share, int64_t k, const ggml_fp16_t *A, int64_t lda, const Right *B, int64_t ldb,
                    float *C, int64_t ldc) {
  const auto [top, bottom] = share.rows;
  // Columns that lie a power of two apart would drive each other out of the cache.
  const int64_t stride = (k / LANES + 2) * LANES;
  float *const left = (float *)room<0>((bottom - top + ROWS) * k * sizeof(float));
  float *const right = (float *)room<1>(COLUMNS * stride * sizeof(float));
  for (int64_t row = top; row < bottom; row += ROWS) {
    for (int64_t step = 0; step < k; step += LANES) {
      const int64_t steps = std::min<int64_t>(LANES, k - step);
      float *const to = left + (row - top) * k + step * ROWS;
      for (int64_t lane = 0; lane < std::min<int64_t>(ROWS, bottom - row); lane++) {
        float values[LANES];
        widen(A + (row + lane) * lda + step, steps, values);
        for (int64_t index = 0; index < steps; index++) to[index * ROWS + lane] = values[index];
      }
    }
  }
  for (int64_t start = share.columns.start; start < share.columns.end; start += COLUMNS) {
    const int64_t columns = std::min<int64_t>(COLUMNS, share.columns.end - start);
    for (int64_t column = 0; column < columns; column++) widen(B + (start + column) * ldb, k, right + column * stride);
    for (int64_t row = top; row < bottom; row += ROWS)
      multiplyTile(left + (row - top) * k, right, stride, k, C + start * ldc + row, ldc, bottom - row, columns);
  }
}

/** ROWS rows of a block: bytes in groups of four, as the processor adds their products up. */
struct Rows {
  int32_t bytes[BLOCK / 4][ROWS], correction[ROWS];
  float scales[ROWS];
};

/** A column's block, with 128 added to each byte: the processor multiplies positive bytes by any. */
struct Column {
  int32_t bytes[BLOCK / 4];
  float scale;
};

__attribute__((target(BYTE_PRODUCTS))) void multiplyTile(const Rows *left, const Column *right, int64_t blocks,
                                                         float *to, int64_t ldc, int64_t rows, int64_t columns) {
  Floats sums[BYTE_COLUMNS][2] = {};
  for (int64_t block = 0; block < blocks; block++, left++, right += BYTE_COLUMNS) {
    Integers products[BYTE_COLUMNS][2];
#pragma GCC unroll 6
    for (int column = 0; column < BYTE_COLUMNS; column++) {
      products[column][0] = load(left->correction);
      products[column][1] = load(left->correction + LANES);
    }
#pragma GCC unroll 8
    for (int group = 0; group < BLOCK / 4; group++) {
      const Integers first = load(left->bytes[group]), second = load(left->bytes[group] + LANES);
#pragma GCC unroll 6
      for (int column = 0; column < BYTE_COLUMNS; column++) {
        const Integers bytes = all(right[column].bytes[group]);
        products[column][0] = addByteProducts(products[column][0], bytes, first);
        products[column][1] = addByteProducts(products[column][1], bytes, second);
      }
    }
    const Floats first = load(left->scales), second = load(left->scales + LANES);
#pragma GCC unroll 6
    for (int column = 0; column < BYTE_COLUMNS; column++) {
      const Floats scale = all(right[column].scale);
      sums[column][0] = addProduct(sums[column][0], toFloats(products[column][0]), multiply(first, scale));
      sums[column][1] = addProduct(sums[column][1], toFloats(products[column][1]), multiply(second, scale));
    }
  }
#pragma GCC unroll 6
  for (int column = 0; column < BYTE_COLUMNS; column++)
    if (column < columns) write(sums[column], to + column * ldc, rows);
}

void multiplyBytes(const Share &share, int64_t blocks, const block_q8_0 *A, int64_t lda, const block_q8_0 *B,
                   int64_t ldb, float *C, int64_t ldc) {
  const auto [top, bottom] = share.rows;
  Rows *const left = (Rows *)room<0>((bottom - top + ROWS) / ROWS * blocks * sizeof(Rows));
  Column *const right = (Column *)room<1>(BYTE_COLUMNS * blocks * sizeof(Column));
  for (int64_t row = top; row < bottom; row += ROWS) {
    Rows *to = left + (row - top) / ROWS * blocks;
    for (int64_t block = 0; block < blocks; block++, to++) {
      for (int64_t lane = 0; lane < std::min<int64_t>(ROWS, bottom - row); lane++) {
        const block_q8_0 &from = A[(row + lane) * lda + block];
        int32_t groups[BLOCK / 4], sum = 0;
        memcpy(groups, from.qs, BLOCK);
        for (const int8_t byte : from.qs) sum += byte;
        for (int group = 0; group < BLOCK / 4; group++) to->bytes[group][lane] = groups[group];
        to->correction[lane] = -128 * sum;
        to->scales[lane] = GGML_CPU_FP16_TO_FP32(from.d);
      }
    }
  }
  for (int64_t start = share.columns.start; start < share.columns.end; start += BYTE_COLUMNS) {
    const int64_t columns = std::min<int64_t>(BYTE_COLUMNS, share.columns.end - start);
    for (int64_t column = 0; column < columns; column++) {
      for (int64_t block = 0; block < blocks; block++) {
        const block_q8_0 &from = B[(start + column) * ldb + block];
        Column &to = right[block * BYTE_COLUMNS + column];
        memcpy(to.bytes, from.qs, BLOCK);
        for (int32_t &group : to.bytes) group ^= 0x80808080;
        to.scale = GGML_CPU_FP16_TO_FP32(from.d);
      }
    }
    for (int64_t row = top; row < bottom; row += ROWS)
      multiplyTile(left + (row - top) / ROWS * blocks, right, blocks, C + start * ldc + row, ldc, bottom - row,
                   columns);
  }
}

/** Fewer columns aren't worth the order that all this needs. */
const int64_t LEAST_COLUMNS = 32;
/** So many bytes of rows stay in a processor's own cache. */
const int64_t CACHED_BYTES = 400'000;

/** Calls `make` for some rows after the other. */
template <class Make> void inPieces(Share share, int64_t bytesOfRow, Make make) {
  const int64_t end = share.rows.end, step = std::max<int64_t>(1, CACHED_BYTES / bytesOfRow / ROWS) * ROWS;
  for (int64_t row = share.rows.start; row < end; row += step) {
    share.rows = {row, std::min(row + step, end)};
    make(share);
  }
}

bool multiply(const ggml_compute_params *params, int64_t m, int64_t n, int64_t k, const void *A, int64_t lda,
              const void *B, int64_t ldb, float *C, int64_t ldc, int left, int right) {
  if (n < LEAST_COLUMNS || m < ROWS) return false;
  if (left == GGML_TYPE_Q8_0 && right == GGML_TYPE_Q8_0) {
    static const bool isPossible = __builtin_cpu_supports(BYTE_PRODUCTS);
    if (!isPossible) return false;
    inPieces({params, m, n, BYTE_COLUMNS}, k * sizeof(Rows) / ROWS, [&](const Share &share) {
      multiplyBytes(share, k, (const block_q8_0 *)A, lda, (const block_q8_0 *)B, ldb, C, ldc);
    });
    return true;
  }
  if (left != GGML_TYPE_F16 || (right != GGML_TYPE_F32 && right != GGML_TYPE_F16)) return false;
  inPieces({params, m, n, COLUMNS}, k * sizeof(float), [&](const Share &share) {
    if (right == GGML_TYPE_F32) multiplyFloats(share, k, (const ggml_fp16_t *)A, lda, (const float *)B, ldb, C, ldc);
    else multiplyFloats(share, k, (const ggml_fp16_t *)A, lda, (const ggml_fp16_t *)B, ldb, C, ldc);
  });
  return true;
}

} // namespace
#else
static bool multiply(...) { return false; }
#endif

/** Whisper calls it in each of its threads. */
extern "C" bool llamafile_sgemm(const ggml_compute_params *params, int64_t m, int64_t n, int64_t k, const void *A,
                                int64_t lda, const void *B, int64_t ldb, void *C, int64_t ldc, int Atype, int Btype,
                                int Ctype) {
  return (Ctype == GGML_TYPE_F32 && multiply(params, m, n, k, A, lda, B, ldb, (float *)C, ldc, Atype, Btype)) ||
         smallerProduct(params, m, n, k, A, lda, B, ldb, C, ldc, Atype, Btype, Ctype);
}
