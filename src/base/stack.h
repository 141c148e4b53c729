// Keeps recursion over what users write from running off the end of the stack.
#pragma once

namespace quorvane {

/// Throws "Statement is nested too deeply" if little is left of the calling thread's stack.
void check_stack_room();

}  // namespace quorvane
