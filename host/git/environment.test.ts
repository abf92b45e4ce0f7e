import { mkdtempSync, readdirSync, readlinkSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setShellUserData } from "#host/core/folders.ts";
import { gitEnvironment, withoutLinuxFolders } from "./environment.ts";
import { createLibcurlShim } from "./libcurl-shim.ts";

let userData: string;
beforeEach(() => setShellUserData((userData = mkdtempSync(join(tmpdir(), "git-")))));
afterEach(() => {
  setShellUserData(null);
  rmSync(userData, { recursive: true });
});

test("folders of the Linux subsystem leave the search path of Windows", () => {
  const own = ["C:\\Windows\\System32", "C:\\Program Files\\Git\\cmd"];
  const foreign = [
    "C:\\Users\\me\\AppData\\Local\\Microsoft\\WindowsApps",
    "\\\\wsl$\\Debian\\usr\\bin",
    "\\\\WSL.LOCALHOST\\Debian\\usr\\bin",
    "/usr/bin",
    "/mnt/c/Windows",
  ];
  // The own folders stand at both ends of the list, so this also shows that their order is kept.
  expect(withoutLinuxFolders([own[0], ...foreign, own[1]].join(";"))).toBe(own.join(";"));
});

test("git, and so the user's hooks, get none of our own tools and variables", () => {
  const env = gitEnvironment({ program: "git", env: {}, isShipped: false }, tmpdir());
  expect(env.NODE_ENV).toBeUndefined();
  // A substring check, so it also covers folders inside `node_modules`, such as the `.bin` that
  // package managers put on the path for scripts.
  expect(env.PATH).not.toContain(join(import.meta.dirname, "..", "..", "node_modules"));
});

const library = (name: string, path: string, flags = "libc6,x86-64") =>
  `\t${name} (${flags}) => ${path}\n`;
const plain = library("libcurl.so.4", "/usr/lib64/libcurl.so.4");

test("a link stands in for the name of a library that the distribution doesn't have", () => {
  // The first entry has the right name but lacks the x86-64 flag, so the link must lead to the
  // second.
  const listed = `2 libs found in cache\n${library("libcurl.so.4", "/usr/lib/x", "libc6")}${plain}`;
  const shims = join(userData, "native-shims");
  const link = join(shims, "libcurl-gnutls.so.4");
  expect(createLibcurlShim(userData, () => listed)).toBe(shims);
  expect(readlinkSync(link)).toBe("/usr/lib64/libcurl.so.4");
  // The library has moved since the link was made: the second call must replace the old link, not
  // keep it because one exists.
  const moved = listed.replace("/usr/lib64", "/lib64");
  expect(createLibcurlShim(userData, () => moved)).toBe(shims);
  expect(readlinkSync(link)).toBe("/lib64/libcurl.so.4");
});

test("no link is made where the library is there, or nothing can stand in for it", () => {
  const listed = plain + library("libcurl-gnutls.so.4", "/usr/lib64/libcurl-gnutls.so.4");
  expect(createLibcurlShim(userData, () => listed)).toBeNull();
  expect(createLibcurlShim(userData, () => "")).toBeNull();
  expect(readdirSync(userData)).toEqual([]);
});
