/*
 * Runs the bounded readers against real files in a temporary folder. Its `app` subfolder is the
 * root that reads must stay in, and the folder above it stands for the outside. `write` puts
 * content into `app` and returns the description that the readers take, so each expectation covers
 * opening, checking, decoding and cutting together. Refusals are told apart by their `kind` and
 * message, which carries the display path and not the real one.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  findTextForPrompt,
  readFileLines,
  readFileToOpen,
  readFileWithinLimit,
} from "./bounded-reader.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "reader-"));
  mkdirSync(join(root, "app"));
});
afterEach(() => rmSync(root, { recursive: true }));

const file = (name: string) => ({
  rootPath: join(root, "app"),
  filePath: join(root, "app", name),
  displayPath: name,
});
function write(name: string, content: string | Buffer) {
  writeFileSync(join(root, "app", name), content);
  return file(name);
}

test("files up to 5 MiB are opened whole", async () => {
  const limit = 5 * 1024 * 1024;
  expect(await readFileToOpen(write("a.txt", "\ufeffé"))).toBe("é");
  // An "x" is one byte, so string length and file size agree: 5,242,880 bytes pass and one more is
  // refused.
  expect(await readFileToOpen(write("a.txt", "x".repeat(limit)))).toHaveLength(limit);
  await expect(readFileToOpen(write("a.txt", "x".repeat(limit + 1)))).rejects.toMatchObject({
    message: "File is too large to open safely: a.txt (5242881 bytes; 5242880 byte limit)",
    kind: "validation",
  });
});

test("what is no text inside the app is refused", async () => {
  writeFileSync(join(root, "secret"), "secret");
  // The target counts from the link's own folder, so it is `secret` beside `app`. By name the link
  // lies inside; only its real path shows otherwise.
  symlinkSync("../secret", join(root, "app", "link"));
  write("nul", "a\0b");
  const refusals = [
    ["missing", "not_found", "File does not exist: missing"],
    [".", "validation", "Path is not a file: ."],
    ["../secret", "precondition", "Cannot read files outside the app: ../secret"],
    ["link", "precondition", "Cannot read files outside the app: link"],
    ["nul", "validation", "Cannot read binary file as UTF-8 text: nul"],
  ] as const;
  for (const [name, kind, message] of refusals) {
    await expect(readFileToOpen(file(name))).rejects.toMatchObject({ kind, message });
    await expect(readFileLines(file(name))).rejects.toMatchObject({ kind, message });
  }
});

test("a text in another encoding is read, whole and by lines", async () => {
  const lines = `Betrag\n${"x".repeat(9_000)}\nMüller`;
  for (const encoding of ["latin1", "utf16le"] as const) {
    const mark = encoding === "latin1" ? "" : "\uFEFF";
    const text = write("bank.csv", Buffer.from(mark + lines, encoding));
    expect(await readFileToOpen(text)).toBe(lines);
    // UTF-16 lines are counted in a UTF-8 copy of the text, yet the encoding reported is that of
    // the file.
    expect(await readFileLines({ ...text, startLine: 3 })).toMatchObject({
      content: "Müller",
      encoding: encoding === "latin1" ? "windows-1252" : "utf-16le",
    });
  }
});

test("a file that grows meanwhile is not shown by halves", async () => {
  const growing = write("a.txt", "one");
  // This callback runs between opening and reading, so the file grows from 3 to 7 bytes at just
  // that moment. Both sizes are far below `maxBytes`, so the limit can't be the cause of the
  // refusal.
  const validateRealPath = () => appendFileSync(growing.filePath, " two");
  await expect(
    readFileWithinLimit({ ...growing, maxBytes: 100, validateRealPath }),
  ).rejects.toMatchObject({
    message: "File changed while it was being read: a.txt. Please try again.",
    kind: "conflict",
  });
  const refuse = () => {
    throw new Error("Not this one");
  };
  await expect(
    readFileWithinLimit({ ...growing, maxBytes: 100, validateRealPath: refuse }),
  ).rejects.toThrow("Not this one");
});

test.each([
  [undefined, undefined, "a\r\nb\nc\n"],
  [1, 1, "a\r"],
  [2, 2, "b"],
  [2, 3, "b\nc\n"],
  [3, 3, "c\n"],
  [4, undefined, ""],
  [3, 2, ""],
])("lines %s to %s", async (startLine, endLineInclusive, content) => {
  const lines = write("lines", "a\r\nb\nc\n");
  expect(await readFileLines({ ...lines, startLine, endLineInclusive })).toEqual({
    content,
    truncated: false,
    encoding: "utf-8",
  });
});

test("a range is cut at its limit, between characters, however long the file", async () => {
  // The limit counts bytes, and "é" takes two in UTF-8: 262,144 bytes hold 131,072 of the 200,000.
  const budget = 256 * 1024;
  const long = write("long", `first\n${"é".repeat(200_000)}\nlast\0`);
  const cut = await readFileLines({ ...long, startLine: 2 });
  expect(cut).toMatchObject({ content: "é".repeat(Math.floor(budget / 2)), truncated: true });
  expect(await readFileLines({ ...long, endLineInclusive: 1 })).toMatchObject({ content: "first" });
  await expect(readFileLines({ ...long, startLine: 3 })).rejects.toThrow("Cannot read binary file");
  const fitting = write("fitting", "x".repeat(budget));
  expect(await readFileLines(fitting)).toMatchObject({ truncated: false });
});

test("a model reads which variables there are, but not their values, under any name", async () => {
  const dotenv = write(".env.local", "# Keys\nAPI_KEY=secret\nMODE=dev\n");
  // The harmless name must not help: the real path is checked for secrets as well as the displayed
  // one.
  symlinkSync(".env.local", join(root, "app", "notes.txt"));
  const shown = expect.stringMatching(
    /^# Keys\nAPI_KEY=\[redacted-\w{6}\]\nMODE=\[redacted-\w{6}\]\n$/,
  );
  for (const found of [dotenv, file("notes.txt")]) {
    expect(await readFileLines(found)).toMatchObject({ content: shown });
    expect(await findTextForPrompt(found.rootPath, found.displayPath)).toEqual(shown);
  }
  // The whole file is masked before its lines are cut, so a range that begins at the key is masked
  // too.
  expect((await readFileLines({ ...dotenv, startLine: 2, endLineInclusive: 2 })).content).toMatch(
    /^API_KEY=\[redacted-\w{6}\]$/,
  );
  symlinkSync("../secret", join(root, "app", "AI_RULES.md"));
  expect(await findTextForPrompt(dotenv.rootPath, "AI_RULES.md")).toBeNull();
});
