/*
 * Checks what switching the login item on and off leaves behind on macOS and Windows. Each test
 * hands in its own machine, so the launch agent goes to a temporary home and the registry is only
 * a map; the computer's own settings stay untouched. The platform field picks the branch.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { setLoginItem } from "./login-item.ts";

const command = ["/Apps & more/node", "/Apps & more/main.js"];
const on = { openAtLogin: true, args: ["--background"] };
const off = { openAtLogin: false, args: [] };

test("macOS starts the application through a launch agent", () => {
  const home = mkdtempSync(join(tmpdir(), "login-"));
  const machine = { platform: "darwin" as const, home, command, run: () => {} };
  const file = join(home, "Library/LaunchAgents/morvint-studio.plist");
  setLoginItem(on, machine);
  // The lookbehind asks for four spaces, which only the entries of ProgramArguments have; the
  // label is indented by two and stays out.
  expect(readFileSync(file, "utf8").match(/(?<=    <string>).*(?=<)/g)).toEqual([
    "/Apps &amp; more/node",
    "/Apps &amp; more/main.js",
    "--background",
  ]);
  setLoginItem(off, machine);
  // The second call finds no file left and must not throw.
  setLoginItem(off, machine);
  expect(existsSync(file)).toBe(false);
  rmSync(home, { recursive: true });
});

test("Windows keeps the command in the registry, and switching off needs no entry", () => {
  const entries = new Map<string, string>();
  const machine = {
    platform: "win32" as const,
    home: "",
    command,
    // Picks the words by position: in an add call the value follows /v, the name, /t, REG_SZ and
    // /d.
    run(_program: string, [action, key, , name, , , , value]: string[]) {
      const entry = `${key} ${name}`;
      if (action === "add") entries.set(entry, value!);
      else if (!entries.has(entry)) throw new Error("exit code 1");
      else if (action === "delete") entries.delete(entry);
    },
  };
  // Nothing is stored yet, and a delete would throw here, so this passes only because the entry is
  // queried first.
  setLoginItem(off, machine);
  setLoginItem(on, machine);
  const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run Morvint Studio";
  const line = '"/Apps & more/node" "/Apps & more/main.js" "--background" "--leave-console"';
  expect([...entries]).toEqual([[key, line]]);
  setLoginItem(off, machine);
  expect(entries.size).toBe(0);
});
