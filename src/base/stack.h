// Keeps recursion over what users write from running off the end of the stack.
#pragma once

namespace quorvane {

/// Tells whether more than a little is left of the calling thread's stack.
bool has_stack_room();

/// Throws "Statement is nested too deeply" unless there is.
void check_stack_room();

}  // namespace quorvane
