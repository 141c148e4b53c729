// GET_JSON_OBJECT for several paths at once.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"

namespace quorvane {

/// What is wanted of a member. A string is always unescaped, and null is NULL.
enum class JsonForm {
  compact,     // What GET_JSON_OBJECT gives: the value, serialized anew.
  as_written,  // Its text in the document.
  elements,    // The elements of an array as written, in the form that SPLIT gives; NULL for any other value.
};

struct JsonMember {
  std::string path;
  JsonForm form;
};

/// Finds several members in each of the texts, which it parses only once.
std::vector<ArrayPtr> find_json_members(const arrow::Array& documents, std::span<const JsonMember>, CallContext&);

}  // namespace quorvane
