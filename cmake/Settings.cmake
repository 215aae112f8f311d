# What every file of the project is compiled and linked with.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
find_package(Threads REQUIRED)

# Records in handles are read through pointers of many types, so strict aliasing is off. The rest is the same on
# every machine: `char` has a sign, and no multiply-add is fused, which would give another last digit.
add_compile_options(-fno-strict-aliasing -fsigned-char -ffp-contract=off)

# The project's own code only; the test library is compiled without these. Warnings stop CI and nobody else, since
# newer compilers know new ones. Clang, which builds the fuzz targets, warns of more.
if(DEFINED ENV{CI})  # remembered, since a build that configures itself anew may not see it
  set(KINEMO_STRICT ON CACHE BOOL "Warnings are errors" FORCE)
endif()
if(KINEMO_STRICT)
  set(strict $<$<CXX_COMPILER_ID:GNU>:-Werror>)
endif()
add_library(kinemo_warnings INTERFACE)
target_compile_options(kinemo_warnings INTERFACE
  -Wall -Wextra ${strict} -Wno-multichar -Wno-trigraphs -Wno-missing-field-initializers
  # What a lock guards is not touched without it, see include/host/mutex.h.
  $<$<COMPILE_LANG_AND_ID:CXX,Clang>:-Wthread-safety -Werror=thread-safety>
  # In a batch, GCC takes the types of a source file for those of a header.
  $<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-subobject-linkage>)

if(KINEMO_SANITIZE)
  # Such builds are for tests only, and check what their code asserts.
  string(REPLACE "-O2 -g -DNDEBUG" "-O1 -g1" CMAKE_CXX_FLAGS_RELWITHDEBINFO "${CMAKE_CXX_FLAGS_RELWITHDEBINFO}")
  add_compile_options(-fsanitize=${KINEMO_SANITIZE} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${KINEMO_SANITIZE})
  if(KINEMO_SANITIZE STREQUAL thread)
    # GCC takes instrumented copies of containers for errors.
    target_compile_options(kinemo_warnings INTERFACE
      $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized -Wno-stringop-overflow>)
  endif()
  if(KINEMO_SANITIZE MATCHES undefined)
    add_compile_options(-fno-sanitize-recover=undefined)
  endif()
endif()
if(KINEMO_FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link)
endif()

# An inner function must not be replaced by one of the same name in another library, and a plug-in
# with a missing function must fail here and not when it is loaded.
add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,SHARED_LIBRARY>:-Wl,-Bsymbolic-functions>)
if(NOT (KINEMO_SANITIZE AND CMAKE_CXX_COMPILER_ID MATCHES Clang))
  add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,SHARED_LIBRARY>:-Wl,--no-undefined>
                   $<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,MODULE_LIBRARY>:-Wl,--no-undefined>)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # The first two let it find what was compiled in another checkout, the last one precompiled headers.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
                                  CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()

# The build tree holds a host folder like an installed one, so that everything runs without installing.
set(KINEMO_LIBRARY_DIR ${CMAKE_BINARY_DIR}/lib)
set(KINEMO_HOST_DIR ${KINEMO_LIBRARY_DIR}/halden)
set(KINEMO_BUNDLE_DIR ${KINEMO_HOST_DIR}/System/Library/Frameworks/Kinemo.framework)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${KINEMO_LIBRARY_DIR})
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
file(MAKE_DIRECTORY ${KINEMO_HOST_DIR}/Components ${KINEMO_HOST_DIR}/Library ${KINEMO_HOST_DIR}/Volumes
     ${KINEMO_HOST_DIR}/System/Library/Kinemo ${KINEMO_BUNDLE_DIR})
