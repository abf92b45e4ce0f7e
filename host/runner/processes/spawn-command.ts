/**
 * Joins a program and its arguments with spaces, adding no quotes.
 */
export interface CommandLine {
  command: string;
  args: string[];
}

export function formatCommandLine(command: string, args: readonly string[]): string {
  return [command, ...args].join(" ");
}
