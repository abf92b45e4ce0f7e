import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import { errorMessage } from "#bridge/shared/errors.ts";
import { killProcessTree, startProcess } from "./processes.ts";
import { TailOutputBuffer } from "./tail-output-buffer.ts";

export const defaultCommandTimeoutMs = 600_000;
const forceKillGraceMs = 5_000;
/** The output of a process that has exited is read within moments. */
const lastOutputMs = 2_000;

type OutputListener = (text: string, child: ChildProcessWithoutNullStreams) => void;

export interface BufferedProcessOptions {
  /** A line for the shell; with `args`, the program alone. */
  command: string;
  args?: readonly string[];
  cwd?: string;
  /** The user's environment by default. */
  env?: NodeJS.ProcessEnv;
  signal?: AbortSignal;
  timeoutMs?: number;
  /** How much of the end of each stream is kept. */
  maxOutputBytes?: number;
  shell?: boolean;
  /** A program that reads its input gets the end of it at once, instead of waiting forever. */
  closeStdin?: boolean;
  captureOutputOnSuccess?: boolean;
  onStdout?: OutputListener;
  onStderr?: OutputListener;
  /** Settles only when the process is really gone, even if it had to be killed by force. */
  waitForCloseAfterForceKill?: boolean;
}

export interface BufferedProcessResult {
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
  stdoutTruncated: boolean;
  stderrTruncated: boolean;
  aborted: boolean;
  timedOut: boolean;
}

export class BufferedProcessSpawnError extends Error {
  override readonly name = "BufferedProcessSpawnError";
  readonly stdout: string;
  readonly stderr: string;

  constructor(message: string, stdout = "", stderr = "") {
    super(message);
    this.stdout = stdout;
    this.stderr = stderr;
  }
}

/**
 * Runs a process to its end with bounded output. What it leaves in the background, such as a server,
 * runs on until the host ends. A failing exit code, a timeout and an abort are part of the result; it
 * rejects only when the process cannot run or a listener throws.
 */
export async function spawnBuffered(
  options: BufferedProcessOptions,
): Promise<BufferedProcessResult> {
  const { command, args, cwd, env, signal, shell = args === undefined } = options;
  const output = {
    stdout: new TailOutputBuffer(options.maxOutputBytes),
    stderr: new TailOutputBuffer(options.maxOutputBytes),
  };
  let stopReason: "aborted" | "timedOut" | null = signal?.aborted ? "aborted" : null;

  const resultOf = (code: number | null, exitSignal: NodeJS.Signals | null) => {
    const isCaptured = options.captureOutputOnSuccess !== false || code !== 0 || stopReason;
    return {
      code,
      signal: exitSignal,
      stdout: isCaptured ? output.stdout.toString() : "",
      stderr: isCaptured ? output.stderr.toString() : "",
      stdoutTruncated: output.stdout.wasTruncated,
      stderrTruncated: output.stderr.wasTruncated,
      aborted: stopReason === "aborted",
      timedOut: stopReason === "timedOut",
    };
  };
  const failureOf = (error: unknown) =>
    new BufferedProcessSpawnError(
      errorMessage(error),
      output.stdout.toString(),
      output.stderr.toString(),
    );

  if (stopReason) return resultOf(null, null);
  let child: ChildProcessWithoutNullStreams;
  try {
    child = startProcess(command, args, { cwd, env, shell });
  } catch (error) {
    throw failureOf(error);
  }
  if (options.closeStdin) child.stdin.end();

  const { promise, resolve, reject } = Promise.withResolvers<BufferedProcessResult>();
  child.on("error", (error) => reject(failureOf(error)));
  child.once("close", (code, exitSignal) => resolve(resultOf(code, exitSignal)));
  let exitTimer: NodeJS.Timeout | undefined;
  child.once("exit", (code, exitSignal) => {
    const leaveRest = () => stopReason || resolve(resultOf(code, exitSignal));
    // After a pause of the host, timers come before the output that waits.
    exitTimer = setTimeout(() => setImmediate(leaveRest), lastOutputMs);
  });

  const listeners = { stdout: options.onStdout, stderr: options.onStderr };
  for (const name of ["stdout", "stderr"] as const) {
    const listener = listeners[name];
    child[name].on("data", (chunk: Buffer) => output[name].append(chunk));
    if (!listener) continue;
    const decoder = new StringDecoder();
    const deliver = (text: string) => {
      try {
        if (text) listener(text, child);
      } catch (error) {
        void killProcessTree(child, "SIGKILL");
        reject(failureOf(error));
      }
    };
    child[name].on("data", (chunk: Buffer) => deliver(decoder.write(chunk)));
    child[name].on("end", () => deliver(decoder.end()));
  }

  let timer = setTimeout(() => stop("timedOut"), options.timeoutMs ?? defaultCommandTimeoutMs);
  const forceKill = () => {
    void killProcessTree(child, "SIGKILL");
    if (!options.waitForCloseAfterForceKill) resolve(resultOf(null, "SIGKILL"));
  };
  const stop = (reason: "aborted" | "timedOut") => {
    if (stopReason) return;
    stopReason = reason;
    clearTimeout(timer);
    timer = setTimeout(forceKill, forceKillGraceMs);
    void killProcessTree(child, "SIGTERM");
  };
  const abort = () => stop("aborted");
  signal?.addEventListener("abort", abort);

  try {
    return await promise;
  } finally {
    // A descendant that ignores SIGTERM and holds no pipe outlives the close of its parent.
    if (stopReason) timer.unref();
    else clearTimeout(timer);
    clearTimeout(exitTimer);
    signal?.removeEventListener("abort", abort);
    for (const stream of [child.stdout, child.stderr]) {
      // What is left running would fail once nobody reads what it prints.
      if (stopReason) stream.destroy();
      else stream.removeAllListeners("data").resume();
    }
  }
}
