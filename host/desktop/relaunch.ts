import { spawn } from "node:child_process";
import { ownCommand, ownEnvironment } from "#host/base/own-command.ts";

// The waiter's input ends once the process that started it has ended, and holds nothing any more.
const waiter = `
  const [program, ...args] = process.argv.slice(1);
  process.stdin.resume().on("end", () => {
    require("node:child_process").spawn(program, args, { detached: true, stdio: "ignore", windowsHide: true }).unref();
  });
`;

/** Starts this program again, with `args`, as soon as this process has ended. */
export function relaunchAfterExit(args: string[]): void {
  spawn(process.execPath, ["--eval", waiter, "--", ...ownCommand, ...args], {
    detached: true,
    env: ownEnvironment,
    stdio: ["pipe", "ignore", "ignore"],
    windowsHide: true,
  }).unref();
}
