# Finds what the engine stands on and gathers it in the target `libraries`.

find_package(Python 3.10 REQUIRED COMPONENTS Interpreter Development.Module)

# Arrow's headers and libraries come out of the pyarrow wheel, in the version that pyproject.toml pins.
if(Python_VERSION VERSION_LESS 3.11)
  string(REGEX MATCH "pyarrow==([0-9.]+). python_version <" _ "${PYPROJECT}")
else()
  string(REGEX MATCH "pyarrow==([0-9.]+). python_version >=" _ "${PYPROJECT}")
endif()
set(PYARROW_PINNED ${CMAKE_MATCH_1})
execute_process(
  COMMAND ${Python_EXECUTABLE} -c "import os, pyarrow as pa; print(pa.__version__, os.path.realpath(pa.__path__[0]), sep=';')"
  OUTPUT_VARIABLE PYARROW OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
list(POP_FRONT PYARROW PYARROW_VERSION PYARROW_DIRECTORY)
if(NOT PYARROW_VERSION STREQUAL PYARROW_PINNED)
  message(FATAL_ERROR "Quorvane is built against pyarrow ${PYARROW_PINNED}, but ${Python_EXECUTABLE} has "
                      "'${PYARROW_VERSION}'. Run: pip install pyarrow==${PYARROW_PINNED}")
endif()
# Casts and `take` are in the core library. Never link libarrow_compute beside it: that one exports its own version of
# RE2, whose functions would get mixed with those of ours.
file(GLOB ARROW_LIBRARIES ${PYARROW_DIRECTORY}/libarrow.so.???? ${PYARROW_DIRECTORY}/libarrow_flight.so.????)

find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(OpenSSL REQUIRED)
find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)
find_package(nlohmann_json REQUIRED)
find_library(DEFLATE deflate REQUIRED)
find_library(RE2 re2 REQUIRED)
find_library(SIMDJSON simdjson REQUIRED)

add_library(libraries INTERFACE)
target_include_directories(libraries SYSTEM INTERFACE ${PYARROW_DIRECTORY}/include)
target_link_libraries(libraries INTERFACE ${ARROW_LIBRARIES} ${DEFLATE} ${RE2} ${SIMDJSON} ICU::uc ICU::i18n
                      OpenSSL::Crypto Threads::Threads ZLIB::ZLIB nlohmann_json::nlohmann_json ${CMAKE_DL_LIBS})

file(GLOB PARQUET_LIBRARY ${PYARROW_DIRECTORY}/libparquet.so.????)
add_library(parquet_libraries INTERFACE)
target_include_directories(parquet_libraries SYSTEM INTERFACE ${PYARROW_DIRECTORY}/include)
target_link_libraries(parquet_libraries INTERFACE ${PARQUET_LIBRARY} ${ARROW_LIBRARIES})
