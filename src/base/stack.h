// Stack overflow protection for recursion whose depth depends on user input.
#pragma once

namespace quorvane {

/// Returns whether the calling thread has more than a safety margin of stack left.
bool has_stack_room();

/// Throws "Statement is nested too deeply" unless `has_stack_room()`.
void check_stack_room();

}  // namespace quorvane
