/*
 * Checks how env files are read, changed and taken back, and which variables a server is given
 * besides. The tests of servers write real app folders, since the answer depends on the manifest,
 * the config files and the env files together. The tests of texts need no folder and compare whole
 * strings, so that a lost comment, line end or quote shows.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseEnv } from "node:util";
import { expect, test } from "vitest";
import { startTestHost } from "#testing/host.ts";
import {
  changeEnvText,
  parseEnvFile,
  readEnvEntries,
  readPrintedMask,
  readServerVariables,
  revertEnvText,
  rewriteEnvLocal,
  serializeEnvFile,
} from "./env-file.ts";

const host = startTestHost();

test("keys that are written at the same time are all there", async () => {
  const { folder: appPath } = host.addApp();
  const keys = ["A", "B", "C"];
  const add = (key: string) =>
    rewriteEnvLocal(appPath, (text) => changeEnvText(text ?? "", { [key]: "1" }));
  // All three start before any has ended. Without the lock each could read the same old text, and
  // the last write would drop the other keys.
  await Promise.all(keys.map(add));
  const stored = (await readEnvEntries({ appPath })).map(({ key }) => key);
  expect(stored.toSorted()).toEqual(keys);
});

test("the parts of a workspace are given what they don't find in their own folder", async () => {
  const manifest = { workspaces: ["apps/*"], devDependencies: { vite: "8" } };
  const { folder } = host.addApp({
    "package.json": JSON.stringify(manifest),
    ".env.local": "URL=a\nVITE_TITLE=b\nNODE_ENV=test\n",
  });
  // NODE_ENV is missing here because it is held back from parts, while VITE_TITLE is passed on to
  // them.
  const own = { URL: "a", VITE_TITLE: "b" };
  const readGiven = async () => (await readServerVariables(folder)).given;
  expect(await readGiven()).toEqual({ TURBO_ENV_MODE: "loose", ...own });
  // With a config in the root, the app reads `.env.local` itself, and there is no `.env` whose
  // values would need replacing.
  writeFileSync(join(folder, "vite.config.ts"), "");
  expect(await readGiven()).toEqual({});
});

test("a server in a folder beside the pages is given what replaces its own", async () => {
  const { folder } = host.addApp({
    "package.json": JSON.stringify({ devDependencies: { vite: "8" } }),
    ".env": "TITLE=a\n",
    ".env.local": "URL=b\\$1\nTITLE=b\nREFERENCE=$URL\nNEW=b\nPORT=3000\n",
    "server/.env": "URL=a\nREFERENCE=a\nPORT=4000\n",
    "server/.env.test": "URL=c\n",
  });
  // URL replaces the "a" of `server/.env`, with `\$` turned into "$"; the "c" for tests does not
  // count. TITLE is left to the framework, REFERENCE needs its expansion, NEW stands in no `.env`,
  // and PORT belongs to each server.
  expect((await readServerVariables(folder)).given).toEqual({ URL: "b$1" });
});

test("what migrates the database before the framework starts is given the app's own", async () => {
  const readGiven = async (dev: string) => {
    const { folder } = host.addApp({
      "package.json": JSON.stringify({
        scripts: { dev, prepare: "prisma db push" },
        dependencies: { next: "16" },
      }),
      ".env": "URL=customers\n",
      ".env.local": "URL=trial\n",
    });
    return (await readServerVariables(folder)).given;
  };
  expect(await readGiven("prisma db push && next dev")).toEqual({ URL: "trial" });
  // The migration is found only by looking up scripts twice: "dev" leads to "prepare", and that to
  // "prisma db push".
  expect(await readGiven("npm run prepare && next dev")).toEqual({ URL: "trial" });
  expect(await readGiven("prisma generate && next dev")).toEqual({});
});

test("a stranger's file with endless variables keeps nothing waiting", async () => {
  const { folder } = host.addApp();
  const lines = Array.from(
    { length: 60_000 },
    (_, at) => `KEY${at}=Zq8xVb2mN4${at}\nN${at}=these words are no key ${at}`,
  );
  writeFileSync(join(folder, ".env"), lines.join("\n"));
  const start = process.threadCpuUsage();
  const mask = await readPrintedMask(folder);
  // This is the value of the last key, so the limit on open words must not cut off secrets.
  expect(mask("key: Zq8xVb2mN459999")).toBe("key: [redacted]");
  // Counted in microseconds, so ten seconds of this thread's own computing; waiting for the disk
  // does not count.
  expect(process.threadCpuUsage(start).user).toBeLessThan(10_000_000);
});

test("a file written by hand is read as its author meant it", () => {
  const text = `
# Keys
PLAIN = value # dropped
COLOR=#fff
  EMPTY=\r
QUOTED="a \\"b\\" c" # dropped
SINGLE='a \\"b' c
OPEN="a b
=nameless
nothing
TWICE=1
TWICE=2`;
  // A "#" starts a comment only behind a blank, and `\"` is unescaped only within double quotes.
  // Lines without a name or "=" are dropped, but a key that is set twice is listed twice.
  expect(parseEnvFile(text)).toEqual([
    { key: "PLAIN", value: "value" },
    { key: "COLOR", value: "#fff" },
    { key: "EMPTY", value: "" },
    { key: "QUOTED", value: 'a "b" c' },
    { key: "SINGLE", value: 'a \\"b' },
    { key: "OPEN", value: '"a b' },
    { key: "TWICE", value: "1" },
    { key: "TWICE", value: "2" },
  ]);
});

test.each([
  ["https://a.b/c", "KEY=https://a.b/c"],
  ["a b", 'KEY="a b"'],
  ['{"key": "a\\nb"}', `KEY='{"key": "a\\nb"}'`],
  [`it's "mine"`, 'KEY=`it\'s "mine"`'],
  ["it's", 'KEY="it\'s"'],
  ["a=b&c?#", 'KEY="a=b&c?#"'],
  ["C:\\My files\\", "KEY='C:\\My files\\'"],
  ["C:\\Users\\nina\\My files", "KEY='C:\\Users\\nina\\My files'"],
  ["", "KEY="],
  ["-----BEGIN\nA=1\n-----END", 'KEY="-----BEGIN\nA=1\n-----END"'],
])("%j is written as %s and read back", (value, line) => {
  const entries = [{ key: "KEY", value }];
  expect(serializeEnvFile(entries)).toBe(line);
  expect(parseEnvFile(line)).toEqual(entries);
  // Node's own parser has to agree, as apps may read the file with it. Thus `C:\My files\` gets
  // single quotes: its last backslash would otherwise stand before the closing double quote.
  expect(parseEnv(line)).toEqual({ KEY: value });
});

/**
 * The line "A=inside" belongs to the value of KEY, so a change of A must pass it by.
 */
const privateKey = 'KEY="-----BEGIN\nA=inside\n-----END" # mine\n';

test.each([
  [
    "keeps comments, blank lines and values of several lines",
    `# Top\n\n${privateKey}A = 0\nB=0`,
    `# Top\n\n${privateKey}A=1\n`,
  ],
  ["changes every assignment of a key", "A=0\r\n#A=x\r\nA=2\r\n", "A=1\r\n#A=x\r\nA=1\r\n"],
  ["keeps the comment behind a value", 'A=0 # why\r\nB=0\nA="#" # 2', "A=1 # why\r\nA=1 # 2"],
  ["leaves a line alone that has the value already", "A='1' # why", "A='1' # why"],
  ["keeps a variable for shells, too", "export A=0\nexport B=0\n", "export A=1\n"],
  ["appends with the file's line ends", "C=3\r\nD=4", "C=3\r\nD=4\r\nA=1\r\n"],
  ["does not let an unclosed quote swallow the next line", 'C="open\nA="0"\n', 'C="open\nA=1\n'],
])("a change %s", (_, before, after) => {
  // Each row sets A to 1 and removes B with its whole line. A is appended only where no assignment
  // of it was found.
  expect(changeEnvText(before, { A: "1", B: null })).toBe(after);
});

test("a value that the app could not read is written anew when it is saved again", () => {
  // The parsed value equals the new one in both cases, yet a `"` or "#" in it forces the line to
  // be written again with other quotes.
  expect(changeEnvText('A="{\\"b\\": 1}"\n', { A: '{"b": 1}' })).toBe(`A='{"b": 1}'\n`);
  expect(changeEnvText("A=pass#word # mine\n", { A: "pass#word" })).toBe('A="pass#word" # mine\n');
});

test.each([
  ["A=1\nB=2\n", "A=test\nB=2\nC=test\n", "A=1\nB=2\n"],
  ["A=1\nB=2\n", "A=test\nB=saved\nC=test\nD=new\n", "A=1\nB=saved\nD=new\n"],
  ["A=1\nB=2\n", "A=saved\nB=2\nC=test\n", "A=saved\nB=2\n"],
  [null, "A=test\nB=2\nC=test\n", null],
  ["A=1\n", null, null],
])("a change of %j that has become %j is taken back to %j", (before, text, expected) => {
  // A key goes back only if it still has the value that was written: A returns to 1 and C
  // vanishes, while "saved" and D stay. Null as the result means that no file should be left.
  expect(revertEnvText(text, { before, written: "A=test\nB=2\nC=test\n" })).toBe(expected);
});
