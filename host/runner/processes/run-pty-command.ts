/*
 * Runs a program in a pseudo-terminal and collects what it prints until it exits or the time limit
 * passes. Each piece goes through one escape stripper into a buffer that keeps the tail, and the
 * text is cleaned once more at the end. Success returns that text; a failed launch, a bad exit and
 * a timeout each throw a PtyCommandExecutionError.
 */
import { countOf } from "#bridge/shared/count-of.ts";
import { defaultCommandTimeoutMs } from "#host/base/spawn-buffered.ts";
import { TailOutputBuffer } from "#host/base/tail-output-buffer.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { killPtyProcess, type Pty, type PtyOptions, type PtySpawner, spawnPty } from "./pty.ts";
import { formatCommandLine } from "./spawn-command.ts";
import { AnsiEscapeStripper, cleanTerminalOutput } from "./terminal-output.ts";

export interface PtyCommandOptions extends Partial<PtyOptions> {
  /** How messages name the command. */
  displayCommand?: string;
  timeoutMs?: number;
  maxOutputBytes?: number;
}

/**
 * The exit code is null when there was none to report, which is the case after a failed launch or
 * a timeout.
 */
export class PtyCommandExecutionError extends Error {
  override readonly name = "PtyCommandExecutionError";
  readonly output: string;
  readonly exitCode: number | null;
  readonly signal: number | undefined;

  constructor(message: string, output = "", exitCode: number | null = null, signal?: number) {
    super(message);
    this.output = output;
    this.exitCode = exitCode;
    this.signal = signal;
  }
}

/** Runs a program that wants a terminal, and returns what it has shown as plain text. */
export async function runPtyCommand(
  command: string,
  args: string[],
  options: PtyCommandOptions = {},
  spawn: PtySpawner = spawnPty,
): Promise<{ output: string }> {
  const { name = "xterm-color", cols = 160, rows = 24, cwd, env = userEnvironment() } = options;
  const { displayCommand = formatCommandLine(command, args) } = options;
  const { timeoutMs = defaultCommandTimeoutMs } = options;
  const buffer = new TailOutputBuffer(options.maxOutputBytes);
  // One stripper serves the whole run, since an escape sequence may begin in one piece and end in
  // the next.
  const stripper = new AnsiEscapeStripper();

  let pty: Pty;
  try {
    pty = spawn(command, args, { name, cols, rows, cwd, env });
  } catch (error) {
    const reason = error instanceof Error ? error.message : "Unknown PTY launch failure";
    throw new PtyCommandExecutionError(`Failed to run command '${displayCommand}': ${reason}`);
  }

  // Exit and timer race for this promise. It settles once, so the later of the two has no effect.
  const ended = Promise.withResolvers<{ exitCode: number; signal?: number } | "timed-out">();
  const subscriptions = [
    pty.onData((piece) => buffer.append(stripper.write(piece))),
    pty.onExit(ended.resolve),
  ];
  const timer = setTimeout(() => ended.resolve("timed-out"), timeoutMs);
  const end = await ended.promise;
  clearTimeout(timer);
  // The listeners go before the buffer is read, on success and on timeout alike, so late output
  // cannot reach it.
  for (const subscription of subscriptions) subscription.dispose();

  // A signal of 0 counts as none, so exit code 0 with signal 0 is a success.
  if (end !== "timed-out" && end.exitCode === 0 && !end.signal)
    return { output: cleanTerminalOutput(buffer.toString()) };

  // The frame that a progress display has overwritten may be the one that explains the failure.
  const output = cleanTerminalOutput(buffer.toString(), { preserveCarriageReturnFrames: true });
  if (end !== "timed-out") {
    const { exitCode, signal } = end;
    const reason = signal ? `was terminated by signal ${signal}` : `exited with code ${exitCode}`;
    const message = `Command '${displayCommand}' ${reason}`;
    throw new PtyCommandExecutionError(message, output, exitCode, signal);
  }
  // Only a timeout gets this far, so the program has not reported an exit and has to be killed.
  try {
    killPtyProcess(pty);
  } catch {
    // The timeout is the failure to report.
  }
  const message = `Command '${displayCommand}' timed out after ${formatTimeoutDuration(timeoutMs)}. The command may be stuck. Check your network or environment and try again.`;
  // The timeout message is added to the output too, which is therefore not empty even if the
  // program printed nothing.
  throw new PtyCommandExecutionError(message, output ? `${output}\n${message}` : message);
}

function formatTimeoutDuration(ms: number): string {
  if (ms < 1_000) return `${ms} ms`;
  // Whole minutes are named as such and the rest is rounded up to seconds: 120000 gives 2 with
  // "minute", 90000 gives 90 with "second", and 1500 gives 2 with "second".
  const [count, unit] =
    ms % 60_000 === 0 ? [ms / 60_000, "minute"] : [Math.ceil(ms / 1_000), "second"];
  return countOf(count, unit);
}
