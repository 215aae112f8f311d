// For loops over whole pictures: the compiler makes a second form for newer processors, which computes the
// same.
#pragma once

#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && \
    !defined(__SANITIZE_THREAD__)
#define FAST_LOOP __attribute__((target_clones("avx2", "default"), optimize("O3")))
#else
#define FAST_LOOP
#endif
