// JSON functions that parse the whole document. A malformed document or path gives NULL. What they write is
// compact, with the members of objects in the order of their keys.

#include "query/expressions/functions/json_documents.h"

#include <simdjson.h>

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "base/numbers.h"
#include "base/strings.h"
#include "data/cell.h"
#include "data/text_column.h"
#include "query/expressions/casts.h"
#include "query/expressions/functions/arrays.h"
#include "query/expressions/functions/function.h"
#include "query/expressions/functions/json_scanner.h"

namespace quorvane {
namespace {

using std::optional;

/// The depth limit of documents and paths, since serializing a tree takes stack for each level.
constexpr size_t kDeepestJson = 500;

bool is_too_deep(Text json) {
  if (json.size() <= 2 * kDeepestJson) return false;
  bool in_string = false;
  for (size_t i = 0, depth = 0; i < json.size(); ++i) {
    char c = json[i];
    in_string ^= c == '"';
    if (in_string)
      i += c == '\\';
    else if (c == ']' || c == '}')
      depth -= depth > 0;
    else if ((c == '[' || c == '{') && ++depth > kDeepestJson)
      return true;
  }
  return false;
}

/// Returns a value of a valid document as it is written, but a string without its quotes and escapes.
std::string text_of(Text value) {
  if (!value.starts_with('"')) return std::string(trim(value));
  if (value.find('\\') == Text::npos) return std::string(value.substr(1, value.size() - 2));
  return Json::parse(value).get<std::string>();
}

bool has_scalar(const Json& value, bool (*is_wanted)(const Json&)) {
  if (!value.is_structured()) return is_wanted(value);
  return std::any_of(value.begin(), value.end(), [&](const Json& child) { return has_scalar(child, is_wanted); });
}

bool is_huge_float(const Json& scalar) { return scalar.is_number_float() && std::abs(scalar.get<double>()) >= 0x1p63; }

/// Builds the tree of a value of a valid document. The parser rounds an integer beyond 64 bits to a float; here its
/// digits are kept in a binary node, which has no other use in these trees.
Json exact_tree(Text value) {
  value = trim(value);
  if (value.starts_with('[')) {
    Json array = Json::array();
    for (JsonScanner scanner(value); auto element = scanner.next_element();) array.push_back(exact_tree(*element));
    return array;
  }
  if (value.starts_with('{')) {
    Json object = Json::object();
    for (JsonScanner scanner(value); auto member = scanner.next_member();)
      object[text_of(member->first)] = exact_tree(member->second);
    return object;
  }
  Json scalar = Json::parse(value);
  const bool is_rounded_integer = is_huge_float(scalar) && value.find_first_of(".eE") == Text::npos;
  return is_rounded_integer ? Json::binary(std::vector<uint8_t>(value.begin(), value.end())) : scalar;
}

optional<Json> parse_document(Text json) {
  // The parser would take a zero byte for the end of the text.
  if (is_too_deep(json) || json.find('\0') != Text::npos) return std::nullopt;
  Json document = Json::parse(json, nullptr, false);
  if (document.is_discarded()) return std::nullopt;
  return has_scalar(document, is_huge_float) ? exact_tree(json) : std::move(document);
}

std::string serialized(const Json& value) {
  if (value.is_binary()) return {value.get_binary().begin(), value.get_binary().end()};
  if (!has_scalar(value, [](const Json& scalar) { return scalar.is_binary(); }))
    return value.dump(-1, ' ', false, Json::error_handler_t::replace);
  std::vector<std::string> items;
  for (const auto& item : value.items())
    items.push_back((value.is_object() ? serialized(item.key()) + ':' : "") + serialized(item.value()));
  return value.is_object() ? concat('{', join(items, ","), '}') : concat('[', join(items, ","), ']');
}

/// The name of a member or the index of an element.
using PathStep = std::variant<std::string, uint64_t>;

optional<std::vector<PathStep>> parse_edit_path(Text path) {
  path = trim(path);
  path.remove_prefix(path.starts_with('$'));
  std::vector<PathStep> steps;
  while (!path.empty()) {
    if (path[0] == '[') {
      size_t close = path.find(']');
      optional<uint64_t> index = close == Text::npos ? std::nullopt : parse_number<uint64_t>(path.substr(1, close - 1));
      if (!index) return std::nullopt;
      steps.emplace_back(*index);
      path.remove_prefix(close + 1);
    } else {
      Text name = path.substr(0, path.find_first_of(".["));
      if (!name.empty()) steps.emplace_back(std::string(name));
      path.remove_prefix(std::max<size_t>(name.size(), 1));
    }
  }
  return steps.size() > kDeepestJson ? std::nullopt : optional(std::move(steps));
}

/// Returns null if the container is of the other kind or has nothing there.
Json* find_child(Json& container, const PathStep& step) {
  if (const auto* index = std::get_if<uint64_t>(&step))
    return container.is_array() && *index < container.size() ? &container[*index] : nullptr;
  auto found = container.find(std::get<std::string>(step));
  return found == container.end() ? nullptr : &*found;
}

Json* find_descendant(Json& root, std::span<const PathStep> steps) {
  Json* node = &root;
  for (size_t i = 0; node && i < steps.size(); ++i) node = find_child(*node, steps[i]);
  return node;
}

/// Creates the missing nodes along the path and replaces those of the wrong kind. Arrays are padded with nulls, which
/// are charged to the writer's memory budget first.
Json& make_descendant(Json& root, std::span<const PathStep> steps, TextWriter& out) {
  Json* node = &root;
  size_t added_elements = 0;
  for (const PathStep& step : steps) {
    if (const auto* index = std::get_if<uint64_t>(&step)) {
      if (!node->is_array()) *node = Json::array();
      if (*index > node->size()) added_elements += std::min<uint64_t>(*index - node->size(), UINT32_MAX);
      out.reserve(added_elements * sizeof(Json));
      node = &(*node)[*index];
    } else {
      if (!node->is_object()) *node = Json::object();
      node = &(*node)[std::get<std::string>(step)];
    }
  }
  return *node;
}

enum class Edit { set, insert, replace, remove };

/// Returns whether the document was changed. There must be at least one step.
bool apply_edit(Edit edit, Json& document, std::span<const PathStep> steps, Json value, TextWriter& out) {
  bool exists = find_descendant(document, steps);
  if (edit != Edit::set && exists == (edit == Edit::insert)) return false;
  if (edit == Edit::remove)
    std::visit([&](const auto& last) { find_descendant(document, steps.first(steps.size() - 1))->erase(last); },
               steps.back());
  else
    make_descendant(document, steps, out) = std::move(value);
  return true;
}

bool append_edited(TextWriter& out, Edit edit, Text json, Text path, Json value) {
  optional<Json> document = parse_document(json);
  optional<std::vector<PathStep>> steps = parse_edit_path(path);
  if (!document || !steps) return false;
  if (steps->empty() || apply_edit(edit, *document, *steps, std::move(value), out))
    out.append(serialized(*document));
  else
    out.append(trim(json));
  return true;
}

ArrayPtr edit_rows(Edit edit, const Arguments& arguments) {
  const Cells<optional<Text>> documents(arguments[0]), paths(arguments[1]);
  TextWriter out = text_writer_for(arguments);
  for (int64_t row = 0; row < arguments.rows; ++row) {
    optional<Text> json = documents[row], path = paths[row];
    Value value = value_from_array(arguments[2], arguments[2].length() == 1 ? 0 : row);
    if (json && path && append_edited(out, edit, *json, *path, value_to_json(value)))
      out.end_cell();
    else
      out.add_null();
  }
  return out.finish();
}

BindCall editing(Edit edit) {
  return [edit](FunctionCall& call) {
    BoundPtr value = call.argument(2);
    if (is_temporal(value->kind())) value = convert(value, arrow::utf8());
    return make_call(arrow::utf8(),
                     {coerce_argument(call, 0, Parameter::text, WrongType::is_null),
                      coerce_argument(call, 1, Parameter::text, WrongType::is_null), value},
                     [edit](const Arguments& arguments) { return edit_rows(edit, arguments); });
  };
}

/// Reads names with dots between them.
std::vector<PathStep> parse_member_path(Text path) {
  std::vector<PathStep> names;
  while (path.starts_with("$.")) path.remove_prefix(2);
  for (size_t start = 0, end; start < path.size(); start = end + 1) {
    end = std::min(path.find('.', start), path.size());
    if (end > start) names.emplace_back(std::string(path.substr(start, end - start)));
  }
  return names;
}

/// Follows a path through a valid document. Of several members with one name the last counts.
optional<Text> find_as_written(Text json, std::span<const PathStep> names) {
  optional<Text> value = names.empty() ? std::nullopt : optional(trim(json));
  for (const PathStep& name : names) {
    if (!value || !value->starts_with('{')) return std::nullopt;
    JsonScanner members(*std::exchange(value, std::nullopt));
    while (auto member = members.next_member())
      if (text_of(member->first) == std::get<std::string>(name)) value = trim(member->second);
  }
  return value == "null" ? std::nullopt : value;
}

void append_elements(TextWriter& out, Text array) {
  JsonScanner elements(array);
  for (Text separator = ""; optional<Text> element = elements.next_element(); separator = kElementSeparator) {
    out.append(separator);
    if (trim(*element) != "null") out.append(text_of(*element));
  }
}

/// Finds members in one document after the other. A copy starts with a parser of its own.
class MemberFinder {
 public:
  MemberFinder() = default;
  MemberFinder(const MemberFinder&) {}

  bool operator()(TextWriter& out, Text json, Text path) {
    if (path != path_) names_ = parse_member_path(path_ = path);
    open(json);
    return append_member(out, names_, JsonForm::compact);
  }

  void open(Text json) {
    json_ = json;
    error_ = is_too_deep(json) ? simdjson::DEPTH_ERROR : parser_.parse(json.data(), json.size()).get(root_);
  }

  /// Tells whether the open document has the member.
  bool append_member(TextWriter& out, std::span<const PathStep> names, JsonForm form) const {
    if (error_)
      return error_ == simdjson::NUMBER_ERROR && append_slowly(out, names, form);  // It may only be very large.
    if (form == JsonForm::elements) return append_slowly(out, names, form);
    simdjson::dom::element value = root_;
    for (const PathStep& name : names)
      if (!step_into(value, std::get<std::string>(name))) return false;
    if (value.is_string())
      out.append(value.get_string().value_unsafe());
    else if (value.is_int64())
      out.append(number_to_text(value.get_int64().value_unsafe()));
    else
      return !value.is_null() && append_slowly(out, names, form);
    return true;
  }

 private:
  /// Takes the last of several members with that name.
  static bool step_into(simdjson::dom::element& value, Text name) {
    simdjson::dom::object members;
    if (value.get(members)) return false;
    bool found = false;
    for (simdjson::dom::key_value_pair member : members) {
      if (member.key != name) continue;
      value = member.value;
      found = true;
    }
    return found;
  }

  bool append_slowly(TextWriter& out, std::span<const PathStep> names, JsonForm form) const {
    if (form == JsonForm::compact) return append_from_tree(out, names);
    optional<Text> value = !error_ || parse_document(json_) ? find_as_written(json_, names) : std::nullopt;
    if (!value || (form == JsonForm::elements && !value->starts_with('['))) return false;
    if (form == JsonForm::elements)
      append_elements(out, *value);
    else
      out.append(text_of(*value));
    return true;
  }

  bool append_from_tree(TextWriter& out, std::span<const PathStep> names) const {
    optional<Json> document = parse_document(json_);
    const Json* value = document ? find_descendant(*document, names) : nullptr;
    if (!value || value->is_null()) return false;
    out.append(value->is_string() ? value->get<std::string>() : serialized(*value));
    return true;
  }

  simdjson::dom::parser parser_;
  simdjson::dom::element root_;
  simdjson::error_code error_ = simdjson::EMPTY;
  Text json_, path_;
  std::vector<PathStep> names_;
};

}  // namespace

std::vector<ArrayPtr> find_json_members(const arrow::Array& documents, std::span<const JsonMember> wanted,
                                        CallContext& context) {
  std::vector<std::tuple<std::vector<PathStep>, JsonForm, TextWriter>> members;
  for (const auto& [path, form] : wanted)
    members.emplace_back(parse_member_path(path), form, TextWriter(documents.length(), 0, &context.memory));
  const TextColumn texts(documents);
  MemberFinder finder;
  for (int64_t row = 0; row < texts.size(); ++row) {
    finder.open(texts.is_null(row) ? "" : texts[row]);
    for (auto& [names, form, out] : members) {
      if (finder.append_member(out, names, form))
        out.end_cell();
      else
        out.add_null();
    }
  }
  std::vector<ArrayPtr> found;
  for (auto& [names, form, out] : members) found.push_back(out.finish());
  return found;
}

FunctionFamily json_document_functions() {
  constexpr Text kThree = "{} requires 3 arguments (json, path, value)";
  return {
      {{"JSON_SET"}, 3, 3, kThree, "", editing(Edit::set)},
      {{"JSON_INSERT"}, 3, 3, kThree, "", editing(Edit::insert)},
      {{"JSON_REPLACE"}, 3, 3, kThree, "", editing(Edit::replace)},
      {{"JSON_REMOVE"}, 2, 2, "{} requires 2 arguments (json, path)", "", editing(Edit::remove)},
      {{"GET_JSON_OBJECT"}, 2, 2, "{} requires 2 arguments", "{} requires string arguments", rows(MemberFinder())},
  };
}

}  // namespace quorvane
