import { spawn } from "node:child_process";
import { resolveStartCommand } from "./start-command.ts";
import { userEnvironment } from "./user-environment.ts";

export interface ProgramResult {
  /** Null when a signal or the time limit ended the program. */
  code: number | null;
  output: string;
  timedOut: boolean;
}

/** Runs a program to its end, never through a shell; fails only when it cannot be started. */
export type RunProgram = (
  program: string,
  args: string[],
  options?: { env?: Record<string, string>; timeoutMs?: number },
) => Promise<ProgramResult>;

export const runProgram: RunProgram = (program, args, { env, timeoutMs } = {}) =>
  new Promise((resolve, reject) => {
    const wholeEnv = { ...process.env, ...env };
    const start = resolveStartCommand(program, args, { env: wholeEnv });
    const child = spawn(start.command, start.args, {
      ...start,
      env: wholeEnv,
      stdio: ["ignore", "pipe", "ignore"],
      windowsHide: true,
    });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => (output += text));

    const stop = () => {
      child.kill();
      // Children of the program may hold the pipe open long after it has ended.
      child.stdout.destroy();
      resolve({ code: null, output, timedOut: true });
    };
    const timer = timeoutMs === undefined ? undefined : setTimeout(stop, timeoutMs);
    child.on("error", (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.on("close", (code) => {
      clearTimeout(timer);
      resolve({ code, output, timedOut: false });
    });
  });

/**
 * Starts a program that may outlive this process. Returns its exit code, or null for one that is
 * still open after a few seconds; fails when it cannot be started.
 */
export type LaunchProgram = (program: string, args: string[]) => Promise<number | null>;

const launchPatienceMs = 3_000;

export const launchProgram: LaunchProgram = (program, args) =>
  new Promise((resolve, reject) => {
    // An editor that is open already is often found by a socket among the temporary files of the desktop.
    const env = { ...userEnvironment(), TMPDIR: process.env.TMPDIR };
    const child = spawn(program, args, { detached: true, stdio: "ignore", env });
    child.unref();
    const timer = setTimeout(() => resolve(null), launchPatienceMs);
    child.on("error", (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.on("exit", (code) => {
      clearTimeout(timer);
      resolve(code);
    });
  });
