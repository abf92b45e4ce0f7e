/*
 * Registers the link schemes for the current Windows user by writing a temporary registry file and
 * letting reg.exe import it. A failed import is thrown to the caller.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { leavesConsole } from "#host/base/own-command.ts";
import type { RunProgram } from "#host/base/run-program.ts";
import { windowsSystemProgram } from "#host/base/windows-programs.ts";
import { linkSchemes } from "./schemes.ts";

/** Writes the keys of this user that name the program for a scheme. */
export async function registerOnWindows(
  userData: string,
  command: readonly string[],
  run: RunProgram,
): Promise<void> {
  const file = join(userData, "url-handler.reg");
  try {
    // The byte order mark tells the reader that the text is UTF-16.
    writeFileSync(file, `\ufeff${registryFile(command)}`, "utf16le");
    const { code } = await run(windowsSystemProgram("reg.exe"), ["import", file]);
    if (code !== 0) throw new Error(`reg.exe ended with exit code ${code}.`);
  } finally {
    // Runs after a failure too; force accepts that the file may not exist.
    rmSync(file, { force: true });
  }
}

function registryFile(command: readonly string[]): string {
  // Windows puts the link in place of %1; the quotes keep paths with spaces together.
  const line = [...command, leavesConsole, "%1"].map((word) => `"${word}"`).join(" ");
  const keys = linkSchemes.flatMap((scheme) => {
    const key = `HKEY_CURRENT_USER\\Software\\Classes\\${scheme}`;
    return [
      `[${key}]`,
      `@="URL:Morvint Studio"`,
      `"URL Protocol"=""`,
      `[${key}\\shell\\open\\command]`,
      `@="${line.replace(/["\\]/g, "\\$&")}"`,
    ];
  });
  return ["Windows Registry Editor Version 5.00", ...keys, ""].join("\r\n");
}
