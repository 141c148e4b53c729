#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "base/arrow.h"

int main(int argc, char** argv) {
  quorvane::initialize_arrow();
  return doctest::Context(argc, argv).run();
}
