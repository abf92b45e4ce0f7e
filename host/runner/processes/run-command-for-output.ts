/*
 * Runs a command to its end and returns what it printed, turning whatever fails on the way into
 * one error type. That error carries the output and exit code where they are known, and
 * `commandFailureOutput` later picks the text worth showing from it.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { PtyCommandExecutionError, runPtyCommand } from "./run-pty-command.ts";
import { formatCommandLine } from "./spawn-command.ts";

export class CommandExecutionError extends Error {
  override readonly name = "CommandExecutionError";
  readonly stdout: string;
  readonly stderr: string;
  /**
   * Null when the failure came without an exit code.
   */
  readonly exitCode: number | null;

  constructor(
    message: string,
    details: { stdout?: string; stderr?: string; exitCode?: number | null } = {},
  ) {
    super(message);
    this.stdout = details.stdout ?? "";
    this.stderr = details.stderr ?? "";
    this.exitCode = details.exitCode ?? null;
  }
}

export type CommandRunner = (
  command: string,
  args: string[],
  options?: { cwd?: string; env?: NodeJS.ProcessEnv; timeoutMs?: number },
) => Promise<{ stdout: string; stderr: string }>;

/** Runs a program on a pseudo-terminal, where both of its streams arrive as `stdout`. */
export const runCommandForOutput: CommandRunner = async (command, args, options) => {
  const displayCommand = formatCommandLine(command, args);
  try {
    const { output } = await runPtyCommand(command, args, { ...options, displayCommand });
    return { stdout: output, stderr: "" };
  } catch (error) {
    // Only this error brings output and an exit code. Anything else keeps just its message, behind
    // a prefix that names the command.
    if (error instanceof PtyCommandExecutionError) {
      const { message, output, exitCode } = error;
      throw new CommandExecutionError(message, { stdout: output, exitCode });
    }
    throw new CommandExecutionError(
      `Failed to run command '${displayCommand}': ${errorMessage(error)}`,
    );
  }
};

/** What a failed command has printed, if anything. */
export function commandFailureOutput(error: unknown): string | undefined {
  if (!(error instanceof CommandExecutionError)) return undefined;
  // `||` also skips a stream of mere whitespace. Failures from `runCommandForOutput` have an empty
  // `stderr`, so for them this gives `stdout`.
  return error.stderr.trim() || error.stdout.trim() || undefined;
}
