/*
 * Runs a small program in a real process that asks to be started again, and reads from a shared
 * log what each run saw. The lock file is created with "wx", which fails if it exists, so a second
 * run that overlaps the first would stop before it writes to the log.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";

test("the program starts again after it has ended, with the new arguments and the first environment", async () => {
  const folder = mkdtempSync(join(tmpdir(), "relaunch-"));
  const script = join(folder, "program.mjs");
  const log = join(folder, "log");
  // The lock stands for all that only one process can hold.
  writeFileSync(
    script,
    `import { appendFileSync, rmSync, writeFileSync } from "node:fs";
    import { relaunchAfterExit } from ${JSON.stringify(import.meta.resolve("./relaunch.ts"))};
    const [, , log, ...args] = process.argv;
    writeFileSync(log + ".lock", "", { flag: "wx" });
    process.on("exit", () => rmSync(log + ".lock"));
    appendFileSync(log, args.join(" ") + (process.env.ADDED_BY_HOST ?? "") + ";");
    process.env.ADDED_BY_HOST = "!";
    if (args[0] === "first") relaunchAfterExit([log, "second", "a b"]);
    setTimeout(() => process.exit(), 300);`,
  );
  await once(spawn(process.execPath, [script, log, "first"], { stdio: "inherit" }), "exit");
  // The second run is no child of this test, so its entry is polled for. A "!" would show that it
  // inherited the changed environment.
  await vi.waitFor(() => expect(readFileSync(log, "utf8")).toBe("first;second a b;"));
  rmSync(folder, { recursive: true });
});
