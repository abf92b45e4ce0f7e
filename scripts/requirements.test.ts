/*
 * Runs a copy of the start script in a process that claims another system and Node version, and
 * checks what it writes to its error output. The copy sits in a temporary folder without installed
 * packages, and that folder is also the whole search path.
 */
import { spawnSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";

const folder = mkdtempSync(join(tmpdir(), "requirements-"));
afterAll(() => rmSync(folder, { recursive: true }));
cpSync(import.meta.dirname, join(folder, "scripts"), { recursive: true });
// An offer to install git, as a new Mac makes it.
writeFileSync(join(folder, "git"), "#!/bin/sh\nexit 1", { mode: 0o755 });

/** Starts on another system, without the packages: whoever gets as far as installing them fails. */
function startOn(platform: string, node: string): string {
  const system = `
    Object.defineProperty(process, "platform", { value: "${platform}" });
    Object.defineProperty(process, "version", { value: "v${node}" });
    Object.defineProperty(process, "versions", { value: { node: "${node}" } });`;
  const preload = `data:text/javascript,${encodeURIComponent(system)}`;
  const args = ["--import", preload, join(folder, "scripts", "start.mjs")];
  // With nothing but `PATH` in the environment, neither `NVM_BIN` nor `NVM_HOME` is set, so the
  // advice comes from the table of systems.
  return spawnSync(process.execPath, args, { encoding: "utf8", env: { PATH: folder } }).stderr;
}

// 24.0.0 is just new enough, so the check of Node passes and git is named next.
test.each([
  ["darwin", "22.1.0", /needs Node 24 .*v22\.1\.0\.\n.*brew install node/],
  ["win32", "20.1.0", /needs Node 24 .*v20\.1\.0\.\n.*winget install OpenJS/],
  ["darwin", "24.0.0", /needs git.*\n.*xcode-select --install/],
  ["win32", "26.0.0", /needs git.*\n.*winget install Git/],
])(
  "before anything is installed, a start on %s with Node %s names what is missing",
  (platform, node, text) => {
    expect(startOn(platform, node)).toMatch(text);
  },
);
