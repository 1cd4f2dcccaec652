#pragma once

// The calling convention between translated code and host functions, in both directions: arguments in rcx, rdx, r8 and r9, 32 bytes of
// shadow space, no structures as results. Translated code keeps nothing in xmm6 to xmm15 across a call.
#define QUORIN_HOST_CALL __attribute__((ms_abi))
