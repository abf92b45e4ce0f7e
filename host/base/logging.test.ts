/*
 * Runs the logger in a child process whose stderr pipe has lost its reader, and passes only if the
 * child reports no uncaught exception on stdout.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";

test("a warning raises no error when nobody reads stderr any more", async () => {
  const script = `
    const { createLogger } = await import(${JSON.stringify(import.meta.resolve("./logging.ts"))});
    process.on("uncaughtException", () => console.log("uncaught"));
    process.stdin.resume().on("end", () => createLogger("test").warn("Anybody?"));`;
  const child = spawn(process.execPath, ["--input-type=module", "--eval", script], { env: {} });
  await once(child.stderr.destroy(), "close");
  // The child logs only when its stdin ends, so the pipe is closed by then.
  child.stdin.end();
  expect(await text(child.stdout)).toBe("");
});
