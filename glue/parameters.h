// For tables whose rows end in a list of types: the list with names, for a definition, and the names alone,
// for the call in it.
//
//   NAMED(Word, bool)   Word a, bool b
//   NAMES(Word, bool)   a, b
#pragma once

// The count picks the row: NAMED(Word, bool) becomes NAMED_2(Word, bool), then NAMED_1(Word), bool
// b, and at last Word a, bool b.
#define NAMED(...) PARAMETERS_JOIN(NAMED_, PARAMETERS_COUNT(__VA_ARGS__))(__VA_ARGS__)
// No argument list follows here, because the rows of NAMES_ take none: the types serve only to be
// counted.
#define NAMES(...) PARAMETERS_JOIN(NAMES_, PARAMETERS_COUNT(__VA_ARGS__))

// Two steps are needed, since ## pastes its operands unexpanded. Pasted at once, the count would
// stay the words PARAMETERS_COUNT instead of becoming a number.
#define PARAMETERS_JOIN(a, b) PARAMETERS_JOIN_(a, b)
#define PARAMETERS_JOIN_(a, b) a##b
// The types push the falling numbers to the right, and the 17th argument is the answer. Two types
// push 16 to the third place and so 2 to the 17th; with none, 0 stands there. More than 16 types
// would make a type the answer.
#define PARAMETERS_COUNT(...) \
  PARAMETERS_17TH(__VA_ARGS__ __VA_OPT__(, ) 16, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0)
#define PARAMETERS_17TH(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, count, ...) count

// clang-format off
#define NAMED_0()
// The name comes right after the type, so a pointer to a function needs an alias first.
#define NAMED_1(A) A a
#define NAMED_2(A, B) NAMED_1(A), B b
#define NAMED_3(A, B, C) NAMED_2(A, B), C c
#define NAMED_4(A, B, C, D) NAMED_3(A, B, C), D d
#define NAMED_5(A, B, C, D, E) NAMED_4(A, B, C, D), E e
#define NAMED_6(A, B, C, D, E, F) NAMED_5(A, B, C, D, E), F f
#define NAMED_7(A, B, C, D, E, F, G) NAMED_6(A, B, C, D, E, F), G g
#define NAMED_8(A, B, C, D, E, F, G, H) NAMED_7(A, B, C, D, E, F, G), H h
#define NAMED_9(A, B, C, D, E, F, G, H, I) NAMED_8(A, B, C, D, E, F, G, H), I i
#define NAMED_10(A, B, C, D, E, F, G, H, I, J) NAMED_9(A, B, C, D, E, F, G, H, I), J j
#define NAMED_11(A, B, C, D, E, F, G, H, I, J, K) NAMED_10(A, B, C, D, E, F, G, H, I, J), K k
#define NAMED_12(A, B, C, D, E, F, G, H, I, J, K, L) NAMED_11(A, B, C, D, E, F, G, H, I, J, K), L l
#define NAMED_13(A, B, C, D, E, F, G, H, I, J, K, L, M) NAMED_12(A, B, C, D, E, F, G, H, I, J, K, L), M m
#define NAMED_14(A, B, C, D, E, F, G, H, I, J, K, L, M, N) NAMED_13(A, B, C, D, E, F, G, H, I, J, K, L, M), N n
#define NAMED_15(A, B, C, D, E, F, G, H, I, J, K, L, M, N, O) NAMED_14(A, B, C, D, E, F, G, H, I, J, K, L, M, N), O o
#define NAMED_16(A, B, C, D, E, F, G, H, I, J, K, L, M, N, O, P) NAMED_15(A, B, C, D, E, F, G, H, I, J, K, L, M, N, O), P p

#define NAMES_0
// The letters must match those of NAMED_, as a definition uses both lists together.
#define NAMES_1 a
#define NAMES_2 NAMES_1, b
#define NAMES_3 NAMES_2, c
#define NAMES_4 NAMES_3, d
#define NAMES_5 NAMES_4, e
#define NAMES_6 NAMES_5, f
#define NAMES_7 NAMES_6, g
#define NAMES_8 NAMES_7, h
#define NAMES_9 NAMES_8, i
#define NAMES_10 NAMES_9, j
#define NAMES_11 NAMES_10, k
#define NAMES_12 NAMES_11, l
#define NAMES_13 NAMES_12, m
#define NAMES_14 NAMES_13, n
#define NAMES_15 NAMES_14, o
#define NAMES_16 NAMES_15, p
// clang-format on
