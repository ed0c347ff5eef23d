/** Sixteen or eight numbers that a processor takes at once. */
#pragma once
#include <immintrin.h>

namespace {

#ifdef __AVX512F__
typedef __m512 Floats;
typedef __m512i Integers;
const int LANES = 16;
#define BYTE_PRODUCTS "avx512vnni"
inline Floats all(float value) { return _mm512_set1_ps(value); }
inline Integers all(int32_t value) { return _mm512_set1_epi32(value); }
inline Floats load(const float *from) { return _mm512_loadu_ps(from); }
inline Integers load(const int32_t *from) { return _mm512_loadu_si512(from); }
inline void store(float *to, Floats values) { _mm512_storeu_ps(to, values); }
inline void store(int32_t *to, Integers values) { _mm512_storeu_si512(to, values); }
inline Floats multiply(Floats one, Floats other) { return _mm512_mul_ps(one, other); }
inline Floats addProduct(Floats sum, Floats one, Floats other) { return _mm512_fmadd_ps(one, other, sum); }
inline Floats larger(Floats one, Floats other) { return _mm512_max_ps(one, other); }
inline Floats divide(Floats one, Floats other) { return _mm512_div_ps(one, other); }
inline Floats toFloats(Integers values) { return _mm512_cvtepi32_ps(values); }
inline Floats widen(const ggml_fp16_t *from) { return _mm512_cvtph_ps(_mm256_loadu_si256((const __m256i *)from)); }
__attribute__((target(BYTE_PRODUCTS))) inline Integers addByteProducts(Integers sum, Integers positive, Integers any) {
  return _mm512_dpbusd_epi32(sum, positive, any);
}
#else
typedef __m256 Floats;
typedef __m256i Integers;
const int LANES = 8;
#define BYTE_PRODUCTS "avxvnni"
inline Floats all(float value) { return _mm256_set1_ps(value); }
inline Integers all(int32_t value) { return _mm256_set1_epi32(value); }
inline Floats load(const float *from) { return _mm256_loadu_ps(from); }
inline Integers load(const int32_t *from) { return _mm256_loadu_si256((const __m256i *)from); }
inline void store(float *to, Floats values) { _mm256_storeu_ps(to, values); }
inline void store(int32_t *to, Integers values) { _mm256_storeu_si256((__m256i *)to, values); }
inline Floats multiply(Floats one, Floats other) { return _mm256_mul_ps(one, other); }
inline Floats addProduct(Floats sum, Floats one, Floats other) { return _mm256_fmadd_ps(one, other, sum); }
inline Floats larger(Floats one, Floats other) { return _mm256_max_ps(one, other); }
inline Floats divide(Floats one, Floats other) { return _mm256_div_ps(one, other); }
inline Floats toFloats(Integers values) { return _mm256_cvtepi32_ps(values); }
inline Floats widen(const ggml_fp16_t *from) { return _mm256_cvtph_ps(_mm_loadu_si128((const __m128i *)from)); }
__attribute__((target(BYTE_PRODUCTS))) inline Integers addByteProducts(Integers sum, Integers positive, Integers any) {
  return _mm256_dpbusd_avx_epi32(sum, positive, any);
}
#endif

} // namespace
