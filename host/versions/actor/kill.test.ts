/*
 * Kills a host process at a random point of its work on versions and checks that a second host can
 * pick up the repository it left. The worker prints a JSON report of its app at the start of each
 * turn, killWorker returns the newest one received, and the test hands that folder and checkpoint
 * to its own host. Whether HEAD was left detached decides which state the reopened preview must
 * show and whether a retry is needed; the end state expected is the same.
 */
import { spawn } from "node:child_process";
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import { killAlone } from "#testing/processes.ts";
import { addInterruptedApp, checkpointFile, openPreview } from "../test-support/test-preview.ts";

/** For a long run: VERSION_KILLS=100 npm run unit -- host/versions/actor/kill */
const rounds = Array.from({ length: Number(process.env.VERSION_KILLS ?? 1) }, (_, n) => n + 1);

/** A host that previews, leaves and restores versions without end; it prints each newest one. */
const worker = `
  import { writeSync } from "node:fs";
  import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
  import { createTestHost } from "#testing/host.ts";
  const host = createTestHost();
  await host.start();
  const app = host.addApp({ "page.txt": "one" });
  const versions = [app.git("rev-parse", "HEAD"), commit(app, { "page.txt": "two", "new.txt": "" })];
  const preview = await openPreview(host.window, app.id);
  for (let turn = 0; ; turn++) {
    const head = app.git("rev-parse", "main");
    writeSync(1, JSON.stringify({ ...app, head, home: host.home, userData: host.userData }) + "\\n");
    const versionId = versions[turn % 2];
    await preview.run({ type: "SELECT_VERSION", versionId });
    if (Math.random() < 0.5) await preview.run({ type: "CLOSE" });
    await preview.run({ type: "RESTORE", versionId });
  }
`;

const host = startTestHost();

/** Kills the worker somewhere in its second turn or soon after, and returns its last report. */
async function killWorker() {
  const child = spawn(process.execPath, ["--input-type=module", "-e", worker], {
    cwd: join(import.meta.dirname, "../../.."),
    stdio: ["ignore", "pipe", "inherit"],
  });
  const reports: { id: number; folder: string; head: string; home: string; userData: string }[] =
    [];
  const lines = createInterface(child.stdout).on("line", (line) => {
    if (line.startsWith("{")) reports.push(JSON.parse(line));
  });
  const reported = (count: number) =>
    new Promise<void>((resolve, reject) => {
      // The listener that fills the reports was added first and so runs first, which lets this
      // count include the line just read.
      lines.on("line", () => reports.length >= count && resolve());
      lines.once("close", () => reject(new Error("The host has ended by itself.")));
    });
  try {
    await reported(1);
    const start = performance.now();
    await reported(2);
    // The time between the reports is about one turn: if it was 800 ms, the kill comes 0 to 800 ms
    // into what follows.
    await wait(Math.random() * (performance.now() - start));
  } finally {
    // Also after a failed wait, so that the endless worker does not outlive the test.
    await killAlone(child);
  }
  return reports.at(-1)!;
}

test.each(rounds)("kill %i at a random moment loses no commit and no branch", async () => {
  const killed = await killWorker();
  const app = addInterruptedApp(host, killed.folder, checkpointFile(killed.userData, killed.id));
  rmSync(killed.home, { recursive: true });

  const wasDetached = app.git("branch", "--show-current") === "";
  const preview = await openPreview(host.window, app.id);
  await preview.reaches(wasDetached ? "recovery-required" : "closed");
  if (wasDetached) await preview.run({ type: "RETRY_RETURN" });

  // The bare "## main" also means a clean tree, as a changed or untracked file would add a line.
  expect(app.git("status", "--porcelain", "--branch")).toBe("## main");
  // The worker may have committed more since its last report, so the log need not begin with this
  // head.
  expect(app.git("log", "--format=%H")).toContain(killed.head);
  expect(existsSync(checkpointFile(host.userData, app.id))).toBe(false);
});
