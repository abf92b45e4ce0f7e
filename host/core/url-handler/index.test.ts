/*
 * Registers the link handler for Windows and macOS in a temporary data folder, with a recorder in
 * place of the programs that would change the system. The tests judge the recorded command lines
 * and file texts.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { registerUrlHandler } from "./index.ts";

let userData: string;
beforeEach(() => (userData = mkdtempSync(join(tmpdir(), "url-handler-"))));
afterEach(() => rmSync(userData, { recursive: true, force: true }));

/** What ran; of a program that got a file, also its text. */
async function register(platform: NodeJS.Platform, command: string[], code = 0): Promise<string[]> {
  const calls: string[] = [];
  await registerUrlHandler(userData, {
    platform,
    mode: "production",
    command,
    run: async (program, args) => {
      const file = args.find((arg) => /\.(reg|applescript)$/.test(arg));
      // Read while the program "runs", because the Windows file is deleted right after it.
      const text = file ? readFileSync(file, file.endsWith(".reg") ? "utf16le" : "utf8") : "";
      calls.push(`${program} ${args.join(" ")}\n${text}`);
      return { code, output: "", timedOut: false };
    },
  });
  return calls;
}

test("on Windows, the registry names the program for each scheme", async () => {
  const [call = "", ...others] = await register("win32", [
    "C:\\Program Files\\node.exe",
    "C:\\main.js",
  ]);
  expect(others).toEqual([]);
  expect(call).toContain("reg.exe import");
  // The lookahead takes only keys that end with the scheme, so the "shell\open\command" keys are
  // not counted.
  expect(call.match(/Classes\\\w+(?=\])/g)).toHaveLength(3);
  expect(call).toContain(
    String.raw`@="\"C:\\Program Files\\node.exe\" \"C:\\main.js\" \"--leave-console\" \"%1\""`,
  );
  expect(existsSync(join(userData, "url-handler.reg"))).toBe(false);
});

test("on macOS, a small application passes links on; it is made once, or again after a failure", async () => {
  const command = ["/opt/node", "/Users/ada/it's/main.js"];
  // The first program fails, so the others are not run and the script that marks success is not
  // saved; the next call therefore begins again.
  expect(await register("darwin", command, 1)).toHaveLength(1);
  const calls = await register("darwin", command);
  expect(calls[0]).toContain(
    String.raw`do shell script "'/opt/node' '/Users/ada/it'\\''s/main.js' " & quoted form of link`,
  );
  expect(calls.join()).toContain(
    `"CFBundleURLSchemes":["morvintstudio","morvint","velkrinstudio"]`,
  );
  expect(await register("darwin", command)).toEqual([]);
  // Another command gives another script, which no longer equals the saved one.
  expect(await register("darwin", ["/opt/newer-node", "main.js"])).not.toEqual([]);
});
