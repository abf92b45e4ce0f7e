/*
 * Checks which program is started, and with which arguments, when a link, a file or a folder is
 * opened. A system with a recording launch takes the place of the real one, so nothing opens on
 * the computer and each test can choose platform and exit code. The last test runs a message bus
 * of its own with a file manager served on it, and is left out where no bus program is installed.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openExternal, openPath, showInFolder } from "./open-externally.ts";
import { SessionBus } from "./session-bus.ts";
import { type System, thisSystem } from "./system.ts";
import { hasBusProgram, startTestBus } from "./test-support/test-bus.ts";

/**
 * The exit code is what every launch reports: 0 for success, another number for failure, null for
 * a program that has not ended yet. The bus address leads nowhere, so no test reaches the real
 * desktop by accident.
 */
function systemOf(platform: NodeJS.Platform, exitCode: number | null = 0) {
  const launched: string[][] = [];
  const system: System = {
    ...thisSystem,
    platform,
    env: { DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" },
    launch: async (program, args) => {
      launched.push([program, ...args]);
      return exitCode;
    },
  };
  return { system, launched };
}

test.each<[NodeJS.Platform, string[]]>([
  ["linux", ["xdg-open"]],
  ["darwin", ["/usr/bin/open"]],
  ["win32", ["C:\\Windows\\System32\\rundll32.exe", "url.dll,FileProtocolHandler"]],
])("on %s a link goes to the user's browser as one argument", async (platform, opener) => {
  const { system, launched } = systemOf(platform);
  // Parsing turns the space into %20 but leaves $( ) and backticks alone, so they have to arrive
  // in a single argument, unexpanded.
  await openExternal("https://example.com/a b?c=$(id)&d=`id`", system);
  expect(launched).toEqual([[...opener, "https://example.com/a%20b?c=$(id)&d=`id`"]]);
});

test("opens no other schemes", async () => {
  const { system, launched } = systemOf("linux");
  // "--help" and the empty text do not parse as a URL at all; the others parse, but their schemes
  // are not in the list.
  for (const url of ["file:///etc/passwd", "javascript:alert(1)", "--help", "smb://host/share", ""])
    await expect(openExternal(url, system)).rejects.toThrow("cannot be opened");
  expect(launched).toEqual([]);
});

test("tells why a file did not open", async () => {
  expect(await openPath("/a/b.pdf", systemOf("linux", 3).system)).toContain("/a/b.pdf");
  // Some desktops keep the program open as long as its window.
  expect(await openPath("/a/b.pdf", systemOf("linux", null).system)).toBe("");
  // A program that cannot be started rejects instead of giving a code, and openPath has to return
  // that as text too.
  const launch = () => Promise.reject(new Error("spawn xdg-open ENOENT"));
  expect(await openPath("/a/b.pdf", { ...systemOf("linux").system, launch })).toContain("ENOENT");
});

test("opens no program through a link that is named like a document", async () => {
  const folder = mkdtempSync(join(tmpdir(), "links-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The upper-case extension shows that case is ignored when link and target are compared.
  for (const name of ["run.command", "report.PDF"]) writeFileSync(join(folder, name), "");
  symlinkSync("run.command", join(folder, "guide.pdf"));
  symlinkSync("report.PDF", join(folder, "latest.pdf"));
  const { system, launched } = systemOf("darwin");
  expect(await openPath(join(folder, "guide.pdf"), system)).toContain("another kind");
  expect(await openPath(join(folder, "latest.pdf"), system)).toBe("");
  // The refused link launched nothing, and the accepted one is passed on under its own path, not
  // that of its target.
  expect(launched).toEqual([["/usr/bin/open", join(folder, "latest.pdf")]]);
});

test("shows the folder of a file where no file manager can select it", async () => {
  const { system, launched } = systemOf("linux");
  // Connecting to the bus fails, so the containing folder is opened instead.
  await showInFolder("/a/b.pdf", system);
  await expect.poll(() => launched).toEqual([["xdg-open", "/a"]]);
});

test.runIf(hasBusProgram)("asks the file manager to select a file", async () => {
  const bus = await startTestBus();
  const manager = await SessionBus.connect(bus.env);
  const shown: unknown[] = [];
  // Answers with an empty reply, which makes the call succeed, and keeps the list of file URLs for
  // the check.
  await manager.serve("org.freedesktop.FileManager1", ({ member, body }) => {
    shown.push([member, body?.[0]]);
    return ["", []];
  });
  const { system, launched } = systemOf("linux");
  await showInFolder("/a/b c.pdf", { ...system, env: bus.env });
  await expect.poll(() => shown).toEqual([["ShowItems", ["file:///a/b%20c.pdf"]]]);
  // A successful call must not open the folder as well.
  expect(launched).toEqual([]);
  manager.close();
  await bus.stop();
});
