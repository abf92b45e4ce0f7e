import { createRequire } from "node:module";
import type * as NodePty from "@lydell/node-pty";
import { taskKillCommand } from "#host/base/processes.ts";
import { resolveStartCommand } from "#host/base/start-command.ts";
import { type RunProgram, runProgram } from "#host/base/run-program.ts";

export type Pty = Pick<
  NodePty.IPty,
  "pid" | "onData" | "onExit" | "write" | "resize" | "pause" | "resume" | "kill"
>;

export interface PtyOptions {
  /** The terminal's type, as in TERM. */
  name: string;
  cols: number;
  rows: number;
  cwd: string | undefined;
  env: NodeJS.ProcessEnv;
}

/** Starts a program on a new pseudo-terminal. */
export type PtySpawner = (command: string, args: string[], options: PtyOptions) => Pty;

export const spawnPty: PtySpawner = (command, args, options) => {
  // Native code: loaded on first use, so that it neither slows nor fails the start.
  const { spawn } = createRequire(import.meta.url)("@lydell/node-pty") as typeof NodePty;
  const start = resolveStartCommand(command, args, options);
  const list = start.windowsVerbatimArguments ? start.args.join(" ") : [...start.args];
  return spawn(start.command, list, options);
};

/** Ends the process with its children. Outside Windows the terminal's hang-up does that. */
export function killPtyProcess(
  pty: Pick<Pty, "pid" | "kill">,
  platform: NodeJS.Platform = process.platform,
  run: RunProgram = runProgram,
): void {
  if (platform !== "win32") {
    pty.kill();
    return;
  }
  run(...taskKillCommand(pty.pid))
    .catch(() => pty.kill())
    .catch(() => {});
}
