import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readGitLog, showGitCommit } from "./commits.ts";
import { readGitDiff, type ChangedFile } from "./diff.ts";
import { restoreGitFile, showGitFile } from "./historical-files.ts";
import { readGitStatus } from "./status.ts";
import { temporaryRepository } from "../test-support/test-repository.ts";
import { boundOutput } from "./bounded-output.ts";

const repo = temporaryRepository({
  "a b.txt": "1\n2\n3\n4\n5\n",
  ".env.local": "A=secret\n",
  "src/app.ts": "old\n",
});
const at = (filePath: string, revision = "HEAD") => ({ path: repo.path, revision, filePath });

test("the status sorts paths into lists, and leaves out the application's own files", async () => {
  repo.git("mv", "a b.txt", "c d.txt");
  repo.write({ "src/app.ts": "new\n", "z.txt": "", ".velkrinStudio/plan.md": "" });
  expect(await readGitStatus(repo)).toEqual({
    branch: "main",
    head: repo.git("rev-parse", "HEAD"),
    detached: false,
    conflicted: [],
    staged: ["c d.txt"],
    unstaged: ["src/app.ts"],
    untracked: ["z.txt"],
    truncated: false,
  });

  repo.git("checkout", "--quiet", "--detach");
  repo.write(Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`n/${index}`, ""])));
  const status = await readGitStatus(repo);
  expect(status).toMatchObject({
    branch: null,
    detached: true,
    staged: ["c d.txt"],
    truncated: true,
  });
  expect(status.untracked).toHaveLength(498);
});

const namesOf = (files: ChangedFile[]) =>
  files.map(({ status, path, from = "", lines }) =>
    [status, from, path, lines ? `+${lines.added} -${lines.removed}` : "binary"].join(" "),
  );

test("the status names a conflict among more files than it lists", async () => {
  const files = (text: string) =>
    Object.fromEntries(
      Array.from({ length: 700 }, (_, index) => [`${index}${"n".repeat(200)}`, text]),
    );
  repo.commit({ ...files("old\n"), "z.txt": "old\n" });
  repo.git("checkout", "--quiet", "-b", "theirs");
  repo.commit({ ...files("new\n"), "z.txt": "theirs\n" });
  repo.git("checkout", "--quiet", "main");
  repo.commit({ "z.txt": "ours\n" });
  expect(() => repo.git("merge", "theirs")).toThrow();
  const { conflicted, truncated } = await readGitStatus(repo);
  expect([conflicted, truncated]).toEqual([["z.txt"], true]);
});

test("the diff names every change, and shows neither secrets nor generated text", async () => {
  repo.commit({ "package-lock.json": "{}\n", "gone.txt": "1\n2\n3\n4\n" });
  repo.write({
    "src/app.ts": "new\n",
    "src/ny båd.ts": "one\ntwo\n",
    "package-lock.json": "{ }\n",
    "moved.txt": "1\n2\n3\n4\n5\n",
    ".env.production": "B=secret\n",
  });
  rmSync(join(repo.path, "gone.txt"));
  repo.git("mv", ".env.local", "config.txt");
  const before = repo.git("status", "--porcelain");

  const files = await readGitDiff(repo);
  expect(namesOf(files)).toEqual([
    "A  .env.production +1 -0",
    "R .env.local config.txt +0 -0",
    "R gone.txt moved.txt +1 -0",
    "M  package-lock.json +1 -1",
    "M  src/app.ts +1 -1",
    "A  src/ny båd.ts +2 -0",
  ]);
  const shown = files.filter(({ patch }) => patch !== undefined);
  expect(shown.map(({ path }) => path)).toEqual(["moved.txt", "src/app.ts", "src/ny båd.ts"]);
  expect(shown[2]?.patch).toMatch(/^diff --git [^]*\n\+one\n\+two$/);
  expect(JSON.stringify(files)).not.toContain("secret");
  expect(namesOf(await readGitDiff({ path: repo.path, filePath: "./src" }))).toHaveLength(2);
  expect(repo.git("status", "--porcelain")).toBe(before);

  // Git writes two texts for this one.
  rmSync(join(repo.path, "a b.txt"));
  symlinkSync("moved.txt", join(repo.path, "a b.txt"));
  const patches = (await readGitDiff(repo)).filter(({ patch }) => patch !== undefined);
  expect(patches.map(({ path }) => path)).toContain("a b.txt");
  for (const { path, patch } of patches) expect(patch?.split("\n")[0]).toContain(` b/${path}`);
});

test("each file comes with its own text, and a key with none, whatever the colours and names", async () => {
  for (const output of ["diff", "grep"])
    repo.git("config", "--global", `color.${output}`, "always");
  const key = "-----BEGIN PRIVATE KEY-----\nsecret\n";
  repo.write({ "a\\b.txt": "one\n", "key.txt": key, "src/app.ts": "two\n" });
  const added = (await readGitDiff(repo)).map(({ patch }) => patch?.match(/^\+[^+].*/m)?.[0]);
  expect(added).toEqual(["+one", undefined, "+two"]);
});

test("a commit is shown with its changes, and before the first one every file is new", async () => {
  const root = await showGitCommit({ path: repo.path, revision: "HEAD" });
  expect(root.header).toMatch(/^commit \w{40}\nAuthor: Ada <ada@example.com>\nDate: .*\n\nFirst$/);
  expect(root.files.find(({ path }) => path === "src/app.ts")?.patch).toContain("+old");
  expect(JSON.stringify(root)).not.toContain("secret");

  repo.git("checkout", "--quiet", "--orphan", "fresh");
  expect(await readGitStatus(repo)).toMatchObject({ branch: "fresh", head: null });
  expect(namesOf(await readGitDiff(repo))).toContain("A  src/app.ts +1 -0");
});

test("a text is cut to 64 KiB with one note", () => {
  const { content, truncated } = boundOutput("é long line\n".repeat(50_000));
  expect(truncated).toBe(true);
  expect(Buffer.byteLength(content)).toBeLessThanOrEqual(65_536);
  expect(content.match(/Output truncated/g)).toHaveLength(1);
  expect([65_436, 65_437].map((length) => boundOutput("x".repeat(length)).truncated)).toEqual([
    false,
    true,
  ]);
});

test("the log can be limited to a count and to a file", async () => {
  repo.commit({ "src/app.ts": "new\n" }, "Second\n\nWith a body");
  repo.commit({ "other.txt": "" }, "Third");
  const messages = async (options: object) =>
    (await readGitLog({ path: repo.path, ...options })).content.replace(
      /commit \w+\nAuthor: .*\nDate: .*\nVersion: (\d+)\n\n/g,
      "$1> ",
    );
  expect(await messages({ maxCount: 1 })).toBe("3> Third");
  expect(await messages({ filePath: "src/app.ts" })).toBe("2> Second\n\nWith a body\n\n1> First");
  // As the user names it, who sees the numbers.
  expect(await messages({ revision: "version 2", maxCount: 1 })).toBe("2> Second\n\nWith a body");
  await expect(messages({ revision: "version 4" })).rejects.toThrow("not found: version 4");
});

test("a file is shown by lines, and a dotenv file without its values", async () => {
  const show = async (file: string, startLine?: number, endLineInclusive?: number) =>
    (await showGitFile({ ...at(file), startLine, endLineInclusive })).content;
  expect(await show("a b.txt", 2, 3)).toBe("2\n3");
  expect(await show("a b.txt", 4)).toBe("4\n5\n");
  expect(await show(".env.local")).toMatch(/^A=\[redacted-\w{6}\]\n$/);
});

test("a change in the second of the last commit is seen, also one that keeps the size", async () => {
  const thatSecond = new Date(2020, 1);
  const setTime = (path: string) => utimesSync(join(repo.path, path), thatSecond, thatSecond);
  repo.git("config", "core.trustctime", "false");
  repo.write({ "quick.txt": "one" });
  setTime("quick.txt");
  repo.commit();
  repo.write({ "quick.txt": "two" });
  setTime("quick.txt");
  setTime(".git/index");
  expect(namesOf(await readGitDiff(repo))).toEqual(["M  quick.txt +1 -1"]);
});

test("a table that an old program has saved keeps its letters", async () => {
  const save = (text: string) => writeFileSync(join(repo.path, "old.csv"), text, "latin1");
  save("Müller;1\n");
  repo.commit();
  save("Möller;1\n");
  expect((await showGitFile(at("old.csv"))).content).toBe("Müller;1\n");
  const [change] = await readGitDiff({ path: repo.path, filePath: "old.csv" });
  expect(change?.patch).toMatch(/\n-Müller;1\n\+Möller;1$/);
});

test("refuses revisions, paths and files that it can't show or restore", async () => {
  writeFileSync(join(repo.path, "logo.png"), Buffer.from([0x89, 0, 1]));
  symlinkSync("logo.png", join(repo.path, "link"));
  repo.commit();
  rmSync(join(repo.path, "a b.txt"));
  mkdirSync(join(repo.path, "a b.txt"));
  const cases = [
    [showGitFile, at("logo.png", "-p"), 'Invalid Git revision: "-p"'],
    [showGitFile, at("logo.png", "HEAD~1..HEAD"), "Invalid Git revision"],
    [showGitFile, at("logo.png", "nope"), "Git revision not found: nope"],
    [showGitFile, at("a/../../b"), "Invalid Git path"],
    [showGitFile, at("."), "A file or directory path inside the app is required"],
    [showGitFile, at("*.png"), "File does not exist at commit"],
    [showGitFile, at("src"), "Historical Git path is not a file: src"],
    [showGitFile, at("logo.png"), "Cannot display binary file"],
    [restoreGitFile, at("link"), "Only regular files can be restored: link"],
    [restoreGitFile, at("a b.txt"), "Cannot restore a file over a directory"],
  ] as const;
  for (const [operation, input, message] of cases)
    await expect(operation(input)).rejects.toThrow(message);
});

test("restores a file's bytes and mode into a folder that is gone", async () => {
  writeFileSync(join(repo.path, "src/run"), Buffer.from([0xff, 0, 0xe9]));
  chmodSync(join(repo.path, "src/run"), 0o755);
  const oid = repo.commit();
  rmSync(join(repo.path, "src"), { recursive: true });
  expect(await restoreGitFile(at("./src/run"))).toEqual({ oid, mode: "100755", path: "src/run" });
  expect(readdirSync(join(repo.path, "src"))).toEqual(["run"]);
  expect(statSync(join(repo.path, "src/run")).mode & 0o777).toBe(0o755);
  expect(repo.git("status", "--short")).toBe("D src/app.ts");
});

test("restores a file as a checkout does, where the commit holds it in another form", async () => {
  const bytes = Buffer.from("Caf\u00e9\r\n", "latin1");
  repo.write({ ".gitattributes": "*.htm text eol=crlf working-tree-encoding=ISO-8859-1\n" });
  writeFileSync(join(repo.path, "old.htm"), bytes);
  repo.commit();
  writeFileSync(join(repo.path, "old.htm"), "");
  await restoreGitFile(at("old.htm"));
  expect(readFileSync(join(repo.path, "old.htm"))).toEqual(bytes);
});

test("nothing that a repository names runs while the status and the changes are read", async () => {
  const attack = `touch '${repo.home}/ran'; cat`;
  repo.write({
    ".gitattributes": "* filter=f diff=f",
    ".gitmodules": '[submodule "inner"]\n\tpath = inner\n\turl = ./inner\n\tignore = none\n',
    "inner/a.txt": "a",
    "inner/.gitattributes": "* filter=f",
  });
  const inner = (...args: string[]) => repo.git("-C", "inner", ...args);
  inner("init", "--quiet");
  inner("add", "--all");
  inner("-c", "user.name=A", "-c", "user.email=a@example.com", "commit", "-qm", "A");
  repo.git("-c", "advice.addEmbeddedRepo=false", "add", "inner", ".gitmodules");
  inner("config", "filter.f.clean", attack);
  for (const key of ["filter.f.clean", "diff.f.textconv", "diff.external", "core.fsmonitor"])
    repo.git("config", key, attack);

  // Git may overlook a change of the same length within the same moment.
  repo.write({ "inner/a.txt": "b", "src/app.ts": "new and longer\n" });
  expect((await readGitStatus(repo)).unstaged).toContain("src/app.ts");
  expect(JSON.stringify(await readGitDiff(repo))).toContain("+new");
  expect(readdirSync(repo.home)).toEqual([]);
});
