// The size of the morsels of text files.

#include "files/input/input_file.h"
#include "probe.h"

namespace quorvane::python {
namespace {

const Functions kFunctions{
    function<set_text_morsel_bytes>("set_text_morsel_bytes(size)", "Sets how CSV and JSON files are cut into morsels."),
};

}  // namespace
}  // namespace quorvane::python
