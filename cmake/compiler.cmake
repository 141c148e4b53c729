# How the code is compiled and linked.

if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 12)
  message(FATAL_ERROR "Quorvane needs g++ 12 or newer; this is ${CMAKE_CXX_COMPILER_VERSION}. Set CXX to a newer one.")
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# Stored vector bytes and sums depend on every rounding, so nothing may be fused or reordered.
add_compile_options(-ffp-contract=off -ffunction-sections -fdata-sections)
add_link_options(LINKER:--gc-sections)

# g++ builds what is shipped, and only its warnings count; clang serves for fuzzing and linting.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # The new warnings of a later g++ must not stop `pip install`.
  add_compile_options(-Wall -Wextra $<$<BOOL:${QUORVANE_TESTS}>:-Werror>)
  # Designated initialisers leave fields to their defaults on purpose. The others are false alarms of
  # g++ 12 inside std::string, std::vector and std::optional.
  add_compile_options(-Wno-missing-field-initializers -Wno-restrict -Wno-maybe-uninitialized -Wno-array-bounds
                      -Wno-stringop-overflow -Wno-stringop-overread -Wno-free-nonheap-object)
else()
  add_compile_options(-w -Wno-c++11-narrowing)
endif()

if(CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
  add_compile_options(-mpopcnt) # Arrow's own libraries need it too.
endif()

if(QUORVANE_ASSERTIONS)
  add_compile_definitions(QUORVANE_ASSERTIONS)
endif()

if(QUORVANE_SANITIZE)
  add_compile_options(-fsanitize=${QUORVANE_SANITIZE} -fno-sanitize=vptr -fno-sanitize-recover=all
                      -fno-omit-frame-pointer -D_GLIBCXX_ASSERTIONS)
  add_link_options(-fsanitize=${QUORVANE_SANITIZE})
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # Without these settings ccache gives up on every file that uses a precompiled header.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  add_compile_options($<$<CXX_COMPILER_ID:GNU>:-fpch-preprocess>)
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
