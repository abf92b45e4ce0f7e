/**
 * Turns the number of an exception into its name by one lookup in the table of the platform. The
 * tables overlap, 11 being EXC_RESOURCE on darwin but SIGSEGV on linux, so the platform has to be
 * the one that wrote the code.
 */
const windows: Record<number, string> = {
  0xc0000005: "ACCESS_VIOLATION",
  0xc0000006: "IN_PAGE_ERROR",
  0xc000001d: "ILLEGAL_INSTRUCTION",
  0xc0000094: "INTEGER_DIVIDE_BY_ZERO",
  0xc00000fd: "STACK_OVERFLOW",
  0xc0000409: "STACK_BUFFER_OVERRUN",
  0x80000003: "BREAKPOINT",
  0xe0000008: "OUT_OF_MEMORY",
};

const mac: Record<number, string> = {
  1: "EXC_BAD_ACCESS",
  2: "EXC_BAD_INSTRUCTION",
  3: "EXC_ARITHMETIC",
  4: "EXC_EMULATION",
  5: "EXC_SOFTWARE",
  6: "EXC_BREAKPOINT",
  7: "EXC_SYSCALL",
  8: "EXC_MACH_SYSCALL",
  9: "EXC_RPC_ALERT",
  10: "EXC_CRASH",
  11: "EXC_RESOURCE",
  12: "EXC_GUARD",
  13: "EXC_CORPSE_NOTIFY",
};

const linux: Record<number, string> = {
  4: "SIGILL",
  5: "SIGTRAP",
  6: "SIGABRT",
  7: "SIGBUS",
  8: "SIGFPE",
  11: "SIGSEGV",
  15: "SIGTERM",
};

/** The name of the exception that ended a process. */
export function crashReason(code: number, platform: NodeJS.Platform): string | undefined {
  // Platforms other than win32 and darwin fall through to the signal names.
  const names = platform === "win32" ? windows : platform === "darwin" ? mac : linux;
  // A number without an entry gives undefined, and the summary then leaves the reason out.
  return names[code];
}
