import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { setShellUserData } from "../user-data.ts";
import { getSettingsPath, readSettings } from "./index.ts";
import { readSettingsFile } from "./settings-file.ts";
import { temporarySettings } from "./test-support/test-store.ts";

const folder = temporarySettings();

// Counts upwards in the settings, and prints each number once it is written.
const writer = `
import { writeSync } from "node:fs";
import { writeSettings } from ${JSON.stringify(import.meta.resolve("./index.ts"))};
const guardrails = Array.from({ length: 5000 }, (_, index) => "A rule of some length " + index);
for (let count = 1; ; count += 1) {
  writeSettings({ maxChatTurnsInContext: count, guardrails });
  writeSync(1, count + "\\n");
}`;

test("a process that is killed while it writes loses nothing that it had written", async () => {
  for (let round = 0; round < 4; round += 1) {
    const home = join(folder.userData, String(round));
    mkdirSync(home);
    setShellUserData(join(home, "userData"));
    const child = spawn(process.execPath, ["--input-type=module", "--eval", writer], {
      cwd: home,
      env: { PATH: process.env.PATH, HOME: home },
      stdio: ["ignore", "pipe", "ignore"],
    });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => (output += text));
    await once(child.stdout, "data");

    // What can be read at a moment is what a kill at that moment leaves.
    const end = Date.now() + 200 + Math.random() * 50;
    while (Date.now() < end) readSettingsFile(getSettingsPath());
    child.kill("SIGKILL");
    await once(child, "close");

    const written = Number(output.trimEnd().split("\n").at(-1));
    expect(readSettings().maxChatTurnsInContext).toBeGreaterThanOrEqual(written);
    expect(readSettings().guardrails).toHaveLength(5000);
  }
});
