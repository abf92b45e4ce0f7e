import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

/** A screen without a monitor, with a window manager, for tests that open real windows. */
export interface TestDisplay {
  /** The value of DISPLAY. */
  name: string;
  stop(): Promise<void>;
}

/** Starts a display of its own; the server chooses a number that nobody uses. */
export async function startTestDisplay(): Promise<TestDisplay> {
  const server = spawn(
    "Xvfb",
    ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"],
    { stdio: ["ignore", "ignore", "ignore", "pipe"] },
  );
  const [number] = (await once(server.stdio[3] as Readable, "data")) as [Buffer];
  const name = `:${number.toString().trim()}`;
  const manager = spawn("openbox", [], {
    stdio: "ignore",
    env: { ...process.env, DISPLAY: name },
  });
  return {
    name,
    async stop() {
      await end(manager);
      await end(server);
    },
  };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, "exit");
  child.kill();
  await exited;
}
