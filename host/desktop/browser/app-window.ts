import { spawn } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";

/** A first start, which a virus scanner looks at, takes many seconds. */
export const openTimeout = 15_000;

/**
 * Opens a window without tabs: a second start of the program leaves that to the running one. What
 * it would tell the running one we can say ourselves, which takes a fraction of the time.
 */
export async function openAppWindow(options: {
  program: string;
  profile: string;
  flags: string[];
  url: string;
}): Promise<void> {
  const { program, profile, flags, url } = options;
  // Without the test type, every window complains about the rules for host names.
  const args = [`--user-data-dir=${profile}`, "--test-type", ...flags, `--app=${url}`];
  if (!(await tellRunningBrowser(profile, [program, ...args]))) await startAgain(program, args);
}

/** Returns false where the running browser cannot be reached in this way. */
async function tellRunningBrowser(profile: string, commandLine: string[]): Promise<boolean> {
  if (process.platform === "win32") return false;
  const socket = connect(join(profile, "SingletonSocket")).setTimeout(openTimeout);
  socket.on("timeout", () => socket.destroy());
  socket.end(["START", process.cwd(), ...commandLine].join("\0"));
  const answer = await text(socket).catch(() => "");
  return answer === "ACK";
}

async function startAgain(program: string, args: string[]): Promise<void> {
  const starter = spawn(program, args, { stdio: "ignore" });
  // If the running browser has died meanwhile, this one becomes a browser that nobody drives.
  const timer = setTimeout(() => starter.kill("SIGKILL"), openTimeout);
  const [exitCode] = (await once(starter, "exit")) as [number | null];
  clearTimeout(timer);
  // Older versions end with 24 where newer ones end with 0: they have told the running browser.
  if (exitCode !== 0 && exitCode !== 24)
    throw new Error(`The browser opened no window (exit code ${exitCode}).`);
}
