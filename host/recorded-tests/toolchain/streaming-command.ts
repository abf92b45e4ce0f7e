import { createLogger } from "#host/base/logging.ts";
import { spawnBuffered } from "#host/base/spawn-buffered.ts";
import { formatCommandLine } from "#host/runner/processes/spawn-command.ts";
import { AnsiEscapeStripper, stripAnsiSequences } from "#host/runner/processes/terminal-output.ts";

const log = createLogger("spawn_streaming");

/** The longest delay that a timer takes. */
const noTimeLimit = 2 ** 31 - 1;
const timedOutCode = 124;

export interface StreamingCommand {
  command: string;
  args: string[];
  cwd: string;
  env?: NodeJS.ProcessEnv;
  signal?: AbortSignal | undefined;
  /** Receives both streams in the order of arrival, without colour codes. */
  onOutput(chunk: string): void;
  timeoutMs?: number | undefined;
}

export interface StreamingCommandResult {
  code: number | null;
  /** The end of each stream. */
  stdout: string;
  stderr: string;
  aborted: boolean;
  timedOut: boolean;
}

/** Runs a long command whose output the user follows. Rejects only when it cannot be started. */
export async function runStreamingCommand({
  command,
  args,
  onOutput,
  timeoutMs = noTimeLimit,
  ...options
}: StreamingCommand): Promise<StreamingCommandResult> {
  log.info(`Running (streaming): ${formatCommandLine(command, args)}`);
  const forward = () => {
    const stripper = new AnsiEscapeStripper();
    return (chunk: string) => onOutput(stripper.write(chunk));
  };
  const { code, signal, stdout, stderr, aborted, timedOut } = await spawnBuffered({
    command,
    args,
    ...options,
    timeoutMs,
    closeStdin: true,
    onStdout: forward(),
    onStderr: forward(),
  });
  if (timedOut) onOutput(`\nTimed out after ${Math.round(timeoutMs / 1000)}s — stopping.\n`);
  if (timedOut && signal === "SIGKILL")
    onOutput("\nProcess did not stop cleanly — forcing it to exit.\n");
  return {
    code: timedOut && !code ? timedOutCode : code,
    stdout: stripAnsiSequences(stdout),
    stderr: stripAnsiSequences(stderr),
    aborted,
    timedOut,
  };
}
