/*
 * Registers a command to run at login, or removes it again. The wanted state becomes either a full
 * command line or null, and null means "off" all the way down. macOS gets a launch agent file in
 * the user's home, Windows a value in the user's Run key; on other platforms nothing happens.
 * Whatever depends on the computer comes in through one machine object, so a caller can replace
 * it.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { escapeXmlText } from "#bridge/shared/escaping.ts";
import { leavesConsole, ownCommand } from "#host/base/own-command.ts";
import { windowsSystemProgram } from "#host/base/windows-programs.ts";
import type { Shell } from "./types.ts";

interface Machine {
  platform: NodeJS.Platform;
  home: string;
  command: readonly string[];
  run(program: string, args: string[]): void;
}

const thisMachine: Machine = {
  platform: process.platform,
  home: homedir(),
  command: ownCommand,
  // Throws when the program exits with a code other than 0, which the registry query below relies
  // on.
  run: (program, args) => void execFileSync(program, args, { stdio: "ignore", windowsHide: true }),
};

/** Starts the application with `args` when the user logs in, on macOS and Windows. */
export function setLoginItem(
  { openAtLogin, args }: Parameters<Shell["setLoginItem"]>[0],
  machine = thisMachine,
): void {
  const command = openAtLogin ? [...machine.command, ...args] : null;
  if (machine.platform === "darwin") setLaunchAgent(command, machine);
  // The extra word goes on Windows only and comes last, after the caller's arguments; a null
  // command stays null.
  if (machine.platform === "win32") setRunKey(command && [...command, leavesConsole], machine);
}

function setLaunchAgent(command: string[] | null, { home }: Machine): void {
  const path = join(home, "Library", "LaunchAgents", "morvint-studio.plist");
  if (!command) {
    // With force, a file that is already gone is no error, so switching off can be repeated.
    rmSync(path, { force: true });
    return;
  }
  const words = command.map((word) => `    <string>${escapeXmlText(word)}</string>\n`);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(
    path,
    `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>morvint-studio</string>
  <key>RunAtLoad</key>
  <true/>
  <key>ProgramArguments</key>
  <array>
${words.join("")}  </array>
</dict>
</plist>
`,
  );
}

function setRunKey(command: string[] | null, { run }: Machine): void {
  const reg = windowsSystemProgram("reg.exe");
  const value = ["HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run", "/v", "Morvint Studio"];
  // A query for a missing value exits with an error, which run throws. Any other failure of the
  // query counts as missing too.
  const exists = () => {
    try {
      run(reg, ["query", ...value]);
      return true;
    } catch {
      return false;
    }
  };
  if (command) {
    // The registry holds one string, so quotes keep words with spaces whole: /a b/node and --x
    // become "/a b/node" "--x".
    const line = command.map((word) => `"${word}"`).join(" ");
    // The /f answers the question whether to overwrite, which nobody could answer here.
    run(reg, ["add", ...value, "/t", "REG_SZ", "/d", line, "/f"]);
  } else if (exists()) {
    run(reg, ["delete", ...value, "/f"]);
  }
}
