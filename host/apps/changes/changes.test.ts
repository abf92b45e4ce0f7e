/*
 * Runs the recording of changes and their reversal on real folders, with git repositories and
 * SQLite files where a case needs them. Most tests take one path: `write` lays out a folder,
 * `change` records what some work does to it, further writes stand for the user, and `takeBack`
 * plans and carries out the reversal before the files are read again. Others check the marks on
 * recorded changes, or how files are kept that an operation replaces. Folders are new for each
 * test, but the user data is shared, so records need names that no other test uses.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setImmediate as pause, setTimeout as wait } from "node:timers/promises";
import Sqlite from "better-sqlite3";
import { afterAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { writeProjectFile } from "#host/base/project-folder.ts";
import { setShellUserData } from "#host/core/user-data.ts";
import { withoutFormerLogs } from "#host/git/database-logs.ts";
import { changesFolder, readContent } from "./contents.ts";
import { keepEntries } from "./entries.ts";
import { replaceFiles } from "./kept-files.ts";
import {
  changeRecordedFile,
  installation,
  isOlder,
  readRecord,
  recordChange,
  wholeProject,
  writeBesideSteps,
} from "./record.ts";
import { appOperationCoordinator } from "../operation-coordinator.ts";
import { carryOut, planReversal } from "./reversal.ts";
import { putBackMoved } from "./unfinished-moves.ts";
import { locateAll } from "./write-for-turn.ts";

const root = mkdtempSync(join(tmpdir(), "morvint-changes-"));
// Records go below the same temporary root, so one removal at the end clears them too, and the
// test of a kill can look for its steps in `data/changes/records`.
setShellUserData(join(root, "data"));
afterAll(() => rmSync(root, { recursive: true, force: true }));

let folder = "";
/**
 * Names both the folder and the default record of a test. Without it, the steps of two tests would
 * end up in one record.
 */
let count = 0;
beforeEach(() => {
  // As long as a name can be.
  folder = join(root, `${++count}`.padEnd(255, "-"));
  mkdirSync(folder);
});

function write(files: Record<string, string | Buffer>): void {
  // Goes in the order of the object and makes parent folders first, so `page.txt/new.txt` can be
  // written only once the file `page.txt` is gone.
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}
/**
 * Null means that nothing is there, while an empty file gives "". A folder that still exists makes
 * this throw, so a null for `new` proves that the folder itself is gone.
 */
const read = (path: string) =>
  existsSync(join(folder, path)) ? readFileSync(join(folder, path), "utf8") : null;
const remove = (path: string) => rmSync(join(folder, path), { recursive: true });

/**
 * Calls without a name add their steps to the one record of the test, and a single `takeBack`
 * reverses them all. A name such as "undo" keeps a change apart, so that it can be reversed alone.
 */
const change = async (places: readonly string[], work: () => unknown, record = `turn-${count}`) =>
  (await recordChange({ folder, record }, places, async () => work())).changes;

/**
 * Joins both results: `overlapping` and `lost` come from the plan, `changed` and `busy` from
 * carrying it out.
 */
async function takeBack(record = `turn-${count}`) {
  const plan = await planReversal(folder, (await readRecord(record))!);
  return { ...plan, ...(await carryOut(folder, plan)) };
}

test("what somebody is saving when a command starts is not the command's", async () => {
  const perform = (claim: "files" | "repository", work: () => Promise<unknown>) =>
    appOperationCoordinator.run({ appId: 1, operation: "test", resources: [claim] }, work);
  // Starts before the command and takes 200 ms, so the save is still under way when the command
  // asks for the repository.
  const save = perform("files", () =>
    writeBesideSteps(folder, async () => {
      await wait(200);
      write({ "saved.txt": "by the user" });
    }),
  );
  await perform("repository", () =>
    change(wholeProject, async () => {
      // Once this returns, `saved.txt` is there. If the state before the command had been noted
      // while the save was still running, the file would count as the command's and be taken back.
      await save;
      write({ "made.txt": "by the command" });
    }),
  );
  await takeBack();
  expect([read("saved.txt"), read("made.txt")]).toEqual(["by the user", null]);
});

test("what a command does while somebody saves a file is taken back, and the file stays", async () => {
  write({ "data/a.txt": "a", "page.txt": "one" });
  // These two promises fix the order: the save begins only when the command is at work, and the
  // command ends only when the save is done.
  const started = Promise.withResolvers<void>();
  const saved = Promise.withResolvers<void>();
  const command = change(wholeProject, () => {
    started.resolve();
    return saved.promise;
  });
  await started.promise;
  const save = () => {
    write({ "new/saved.txt": "by the user", "page.txt": "by the command" });
    remove("data");
  };
  // Only `new/saved.txt` is named as the user's. The rewritten `page.txt` and the removed `data`
  // happen in the same callback, but stand for what the command does at that moment, and so they
  // are reversed.
  await writeBesideSteps(folder, save, async () => ["new/saved.txt"]);
  saved.resolve();
  await command;
  await takeBack();
  const texts = ["data/a.txt", "page.txt", "new/saved.txt"].map(read);
  expect(texts).toEqual(["a", "one", "by the user"]);
});

test("a command is taken back, with what git ignores, and what others did stays", async () => {
  write({
    ".gitignore": ".env\ndata\n",
    ".env": "KEY=mine",
    "data/a.db": "\0\xff",
    "page.txt": "one",
  });
  const git = (...args: string[]) => execFileSync("git", ["-C", folder, ...args]);
  git("init", "-q");
  git("add", ".");
  // From here on come things that the index knows nothing of: an empty folder, which git can't
  // hold, a link, an odd name and a changed mode. A reversal that relied on git alone would miss
  // them.
  mkdirSync(join(folder, "data/empty"));
  symlinkSync("page.txt", join(folder, "link"));
  // The byte 0xff is not valid UTF-8. A string would turn it into another character and so name
  // another file, which is why this path stays a Buffer.
  const odd = Buffer.concat([Buffer.from(`${folder}/`), Buffer.from([0x61, 0xff])]);
  writeFileSync(odd, "odd");
  write({ "node_modules/a.js": "a" });
  chmodSync(join(folder, "page.txt"), 0o755);

  write({ "before.txt": "mine" });
  const started = Promise.withResolvers<void>();
  const saved = Promise.withResolvers<void>();
  const command = change(wholeProject, async () => {
    for (const path of ["data", "link", "page.txt", "node_modules"]) remove(path);
    rmSync(odd);
    // Turns `page.txt` from a file into a folder, so the reversal has to clear away
    // `page.txt/new.txt` before the file can return.
    write({ ".env": "KEY=", "page.txt/new.txt": "new" });
    started.resolve();
    await saved.promise;
    write({ "later.txt": "later" });
  });
  await started.promise;
  await writeBesideSteps(folder, () => write({ "saved.txt": "by the user" }));
  saved.resolve();
  await command;
  write({ "after.txt": "mine" });
  const { lost, overlapping, busy } = await takeBack();
  expect({ lost, overlapping, busy }).toEqual({ lost: [], overlapping: [], busy: [] });
  // Reading `link` leads on to `page.txt`, so its "one" shows that the link is back and leads
  // where it did.
  expect([read(".env"), read("data/a.db"), read("page.txt"), read("link")]).toEqual([
    "KEY=mine",
    "\0\xff",
    "one",
    "one",
  ]);
  expect([existsSync(join(folder, "data/empty")), readFileSync(odd, "utf8")]).toEqual([
    true,
    "odd",
  ]);
  // The mode also holds the type of the file; the mask leaves the permissions. The index was
  // filled before the `chmod`, so 755 can't have come from there.
  expect(statSync(join(folder, "page.txt")).mode & 0o777).toBe(0o755);
  expect(["before.txt", "saved.txt", "after.txt", "later.txt"].map(read)).toEqual([
    "mine",
    "by the user",
    "mine",
    null,
  ]);
});

test("a text that only git holds can be read, and is merged", async () => {
  const names = Array.from({ length: 150 }, (_, index) => `${index}.txt`);
  // The blank lines keep the first line and the last one apart, so that a change to one can be
  // merged with a change to the other.
  const texts = (end: string) =>
    Object.fromEntries(names.map((name) => [name, `${name}\n\n\n\n${end}\n`]));
  const git = (...args: string[]) => execFileSync("git", ["-C", folder, ...args]);
  write({ "0/empty.txt": "", ...texts("old") });
  git("init", "-q");
  git("add", ".");
  // With so many, git is asked what they hold.
  await change(wholeProject, () => {
    write({ "0/empty.txt": "new", ...texts("new") });
    // Staging puts the new texts among git's objects, where the old ones are already.
    git("add", ".");
  });

  const kept = await keepEntries(folder, ["1.txt"], { mustKeepAll: false });
  expect(String(await readContent(kept.get("1.txt")!.id))).toBe("1.txt\n\n\n\nnew\n");

  // The first line is now the user's and the last one still the command's. Reversing new to old
  // must leave "mine" alone, so the result has "mine" above and "old" below.
  write({ "2.txt": "mine\n\n\n\nnew\n" });
  expect(await takeBack()).toMatchObject({ overlapping: [], lost: [] });
  expect(["0/empty.txt", "2.txt", "3.txt"].map(read)).toEqual([
    "",
    "mine\n\n\n\nold\n",
    "3.txt\n\n\n\nold\n",
  ]);
});

test("a file stays once its former content was cleared away, also outside of a repository", async () => {
  write({ "a.txt": "old" });
  await change(["a.txt"], () => write({ "a.txt": "new" }));
  // No repository was made in this folder, so "old" can't come from git either. The file is then
  // reported in `lost`, rather than overwritten or removed.
  rmSync(changesFolder("contents"), { recursive: true });
  write({ "a.txt": "mine" });
  expect(await takeBack()).toMatchObject({ lost: ["a.txt"] });
  expect(read("a.txt")).toBe("mine");
});

test("a deleted link comes back, also one that leads out of the project", async () => {
  symlinkSync(root, join(folder, "out"));
  // The place has to be that of the link itself. Followed, it would be the root folder, outside of
  // the project.
  await change(await locateAll(folder, ["out"]), () => remove("out"));
  await takeBack();
  expect(readlinkSync(join(folder, "out"))).toBe(root);
});

test("a folder that was closed to other users comes back closed", async () => {
  write({ "private/pay.txt": "3200" });
  chmodSync(join(folder, "private"), 0o700);
  await change(await locateAll(folder, ["private"]), () => remove("private"));
  await takeBack();
  expect(read("private/pay.txt")).toBe("3200");
  // A folder made anew without regard to its former mode would usually be open for others to read.
  expect(statSync(join(folder, "private")).mode & 0o777).toBe(0o700);
});

test("photos that were moved or deleted come back with their dates", async () => {
  write({ "moved.jpg": "a", "deleted.jpg": "b" });
  const taken = new Date("2001-02-03");
  const photos = ["moved.jpg", "deleted.jpg"].map((name) => join(folder, name));
  for (const photo of photos) utimesSync(photo, taken, taken);
  // A move concerns two places, so both names are given: the old one has to be filled again and
  // the new one cleared.
  await change(["moved.jpg", "2001.jpg"], () => renameSync(photos[0]!, join(folder, "2001.jpg")));
  await change(["deleted.jpg"], () => remove("deleted.jpg"));
  await takeBack();
  expect(photos.map((photo) => statSync(photo).mtime)).toEqual([taken, taken]);
});

test("what lay in a folder that a command has opened is not the command's", async () => {
  write({ "data/customers.txt": "mine" });
  // Nothing is closed to an administrator.
  if (process.geteuid?.() === 0) {
    // The whole root changes hands before the process does, as it could not write into root's
    // folders afterwards.
    execFileSync("chown", ["-R", "65534", root]);
    process.seteuid!(65534);
    // Only the effective user was changed, so the process can become root again for the tests that
    // follow.
    onTestFinished(() => process.seteuid!(0));
  }
  // With mode 0, nobody can see `customers.txt` when the command starts. It appears only
  // afterwards and looks new, and reversing it as a new file would delete what the user had.
  chmodSync(join(folder, "data"), 0);
  await change(wholeProject, () => chmodSync(join(folder, "data"), 0o700));
  await takeBack();
  expect(read("data/customers.txt")).toBe("mine");
});

test("what a command has moved here from another folder is marked, and what it has made or renamed is not", async () => {
  // Lies under the same root, and so on the same file system, since `renameSync` can't move a file
  // to another one.
  const elsewhere = mkdtempSync(join(root, "photos-"));
  writeFileSync(join(elsewhere, "trip.jpg"), "photo");
  write({ "old.txt": "old" });
  // Sets the making of these files clearly apart in time from the start of the command.
  await wait(50);
  const changes = await change(wholeProject, () => {
    renameSync(join(elsewhere, "trip.jpg"), join(folder, "trip.jpg"));
    renameSync(join(folder, "old.txt"), join(folder, "renamed.txt"));
    write({ "made.txt": "made" });
  });
  expect(changes.flatMap(({ path, isMoved }) => (isMoved ? path : []))).toEqual(["trip.jpg"]);
});

test("a file that was unpacked with its old date is new, also where that becomes its birth", () => {
  const turn = { dev: 1, ino: 100, birthtimeMs: 1000 };
  const unpacked = { dev: 1, ino: 101, birthtimeMs: 10 };
  // Both files claim a birth at 10, before the turn's 1000, so the inode number decides: 101 comes
  // after the turn's 100 and counts as new, while 99 counts as older.
  expect(isOlder(unpacked, turn, "darwin")).toBe(false);
  expect(isOlder({ ...unpacked, ino: 99 }, turn, "darwin")).toBe(true);
});

/**
 * Edits to a, c and e have an untouched line between them, so they can be merged or reversed
 * separately.
 */
const lines = "a\nb\nc\nd\ne\n";

test("a folder comes back that has moved, with a link in its place", async () => {
  write({ "notes/a.txt": "a" });
  // The old name now leads to the new folder, so a file written back through it would land in
  // `moved`. The link has to go first, and the listing shows that `moved` is gone as well.
  await change(wholeProject, () => {
    renameSync(join(folder, "notes"), join(folder, "moved"));
    symlinkSync("moved", join(folder, "notes"));
  });
  await takeBack();
  expect([read("notes/a.txt"), readdirSync(folder)]).toEqual(["a", ["notes"]]);
});

test("each step of a turn is taken back by itself, and a redo is the same once more", async () => {
  write({ "page.txt": lines, "old.txt": "old", "mine.txt": "mine" });
  await change(["page.txt"], () => write({ "page.txt": lines.replace("a", "A") }));
  // Happens outside of `change`, so the last line is the user's. The steps around it are reversed
  // from "A!" to "A" to "a", and "mine" stays.
  write({ "page.txt": "A\nb\nc\nd\nmine\n" });
  await change(["page.txt"], () => write({ "page.txt": "A!\nb\nc\nd\nmine\n" }));
  await change(["old.txt", "new/new.txt"], () => {
    remove("old.txt");
    write({ "new/new.txt": "new" });
  });
  await change(["mine.txt"], () => write({ "mine.txt": "the agent's" }));
  const left = ["page.txt", "old.txt", "new/new.txt", "mine.txt"].map(read);
  // Nothing of the step's text is left to merge with. Such a file is reported as overlapping, and
  // still gets its former text "mine" back.
  write({ "mine.txt": "mine again" });

  const plan = await planReversal(folder, (await readRecord(`turn-${count}`))!);
  expect(plan.overlapping).toEqual(["mine.txt"]);
  const places = plan.steps.map(({ path }) => path);
  // Records the undo as a change of its own, at the places of the plan, so that taking back "undo"
  // is the redo.
  await change(places, () => carryOut(folder, plan), "undo");
  expect(["page.txt", "old.txt", "new", "mine.txt"].map(read)).toEqual([
    "a\nb\nc\nd\nmine\n",
    "old",
    null,
    "mine",
  ]);
  // Gives back what the undo itself replaced. For `mine.txt` that was the user's "mine again", not
  // "the agent's", hence the exchange at index 3 of `left`.
  await takeBack("undo");
  expect(["page.txt", "old.txt", "new/new.txt", "mine.txt"].map(read)).toEqual(
    left.with(3, "mine again"),
  );
});

test("other line ends, as git gives them to a text that it brings back, are no later change", async () => {
  write({ "page.txt": lines });
  await change(["page.txt", "new.txt"], () => write({ "page.txt": "A\n", "new.txt": "a\nb\n" }));
  // Only the line ends differ from what the step left. Compared byte by byte, both files would
  // seem edited, and `new.txt` would not be removed.
  write({ "page.txt": "A\r\n", "new.txt": "a\r\nb\r\n" });
  expect(await takeBack()).toMatchObject({ overlapping: [], busy: [] });
  expect([read("page.txt"), read("new.txt")]).toEqual([lines, null]);

  const edited = lines.replace("a", "A");
  await change(["page.txt"], () => write({ "page.txt": edited }), "edit");
  const inWindows = (text: string) => text.replaceAll("\n", "\r\n");
  // Here a line was added as well, so the former text can't simply return: "A" becomes "a" again,
  // while the user's line and the line ends of Windows stay.
  write({ "page.txt": inWindows(`${edited}mine\n`) });
  expect(await takeBack("edit")).toMatchObject({ overlapping: [], busy: [] });
  expect(read("page.txt")).toBe(inWindows(`${lines}mine\n`));
});

test("what another program saves just before and after an edit is no part of that", async () => {
  write({ "page.txt": lines });
  const replace = (from: string, to: string) =>
    write({ "page.txt": read("page.txt")!.replace(from, to) });
  await change(["page.txt"], async () => {
    // Falls within the recorded work but outside of `changeRecordedFile`, so it belongs to another
    // program, as does the 5 further down. Only the step from "c" to "C" is the edit's own.
    replace("a", "1");
    await changeRecordedFile(folder, "page.txt", (options) =>
      writeProjectFile(folder, "page.txt", read("page.txt")!.replace("c", "C"), options),
    );
    replace("e", "5");
  });
  expect(await takeBack()).toMatchObject({ overlapping: [], busy: [] });
  expect(read("page.txt")).toBe("1\nb\nc\nd\n5\n");
});

test("what a turn has written and removed again overlaps with no later change", async () => {
  write({ "page.txt": lines });
  await change(["page.txt"], () => write({ "page.txt": lines.replace("c\n", "c\nlog\n") }));
  await change(["page.txt", "tmp.txt"], () => write({ "page.txt": lines, "tmp.txt": "\0" }));
  await change(["tmp.txt"], () => remove("tmp.txt"));
  // The user's line stands right beside where "log" was, and `tmp.txt` is in use again. Step by
  // step, both would overlap; over the whole turn nothing is left to reverse, so `changed` is
  // empty too.
  write({ "page.txt": lines.replace("c", "mine"), "tmp.txt": "mine" });
  expect(await takeBack()).toMatchObject({ overlapping: [], changed: [] });
  expect([read("page.txt"), read("tmp.txt")]).toEqual([lines.replace("c", "mine"), "mine"]);
});

test("what another program saves between plan and change stays", async () => {
  write({ "page.txt": "one" });
  await change(["page.txt", "new.txt"], () => write({ "page.txt": "two", "new.txt": "new" }));
  const plan = await planReversal(folder, (await readRecord(`turn-${count}`))!);
  // The plan was made while the file held "two". It has to be compared once more when the plan is
  // carried out, and is then reported as busy, while `new.txt` is still removed.
  write({ "page.txt": "mine" });
  expect(await carryOut(folder, plan)).toEqual({ changed: ["new.txt"], busy: ["page.txt"] });
  expect([read("page.txt"), read("new.txt")]).toEqual(["mine", null]);
});

test("what is saved during a long command, and is not its work, is doubtful", async () => {
  const command = { ...installation, words: "check a.test.ts report.txt", output: "" };
  execFileSync("git", ["init", "-q"], { cwd: folder });
  write({
    ".gitignore": "built/\n",
    "a.test.ts": "old",
    "old/built/a.js": "old",
    "package.json": "",
  });
  const { changes } = await recordChange(
    { folder, record: "long", command },
    wholeProject,
    async () => {
      // `report.txt` is named in the command's words and so is not doubted, while the two other
      // files are mentioned nowhere.
      write({ "report.txt": "made", "mine.txt": "mine", "mine.png": Buffer.from([0xff, 0]) });
      write({ "built/robots.txt": "made", "notes/mine.txt": "mine" });
      write({
        "bun.lock": "{}",
        "package.json": "{}",
        ".pnp.cjs": "",
        ".velkrinStudio/screenshot/0.png": "picture",
      });
      // `a.test.ts` is named in the words and in the output, but it existed before, and it stays
      // doubtful. The new `chart.png` is accounted for by the output.
      write({ "a.test.ts": "mine", "chart.png": "made", "old/built/a.js": "made" });
      // Set on the object that was handed over, and before the work ends, so that the recording
      // finds the output there.
      command.output = "ok a.test.ts\nchart.png\nbuilt/a.js 2 kB";
      // Makes this a long command. In the short one of the next test, the new `made.txt` is not
      // doubted, although nothing mentions it.
      await wait(2100);
    },
  );
  const doubtful = changes.filter(({ isDoubtful }) => isDoubtful);
  expect(doubtful.map(({ path }) => path).toSorted()).toEqual([
    "a.test.ts",
    "mine.png",
    "mine.txt",
    "notes/mine.txt",
  ]);
  expect(changes.map(({ path }) => path)).not.toContain(".velkrinStudio/screenshot/0.png");
});

test("what the server of an app stores during a command is doubtful, however short that is", async () => {
  execFileSync("git", ["init", "-q"], { cwd: folder });
  write({ ".gitignore": ".data/\n", "shop.db": "1 order" });
  const { changes } = await recordChange(
    { folder, record: "short", command: { words: "", output: "" } },
    wholeProject,
    async () => write({ ".data/orders.json": "[1]", "shop.db": "2 orders", "made.txt": "made" }),
  );
  const doubtful = changes.filter(({ isDoubtful }) => isDoubtful).map(({ path }) => path);
  expect(doubtful.toSorted()).toEqual([".data/orders.json", "shop.db"]);
});

test("entries that only the log of a database holds belong to the database", async () => {
  const server = new Sqlite(join(folder, "shop.db"));
  onTestFinished(() => void server.close());
  // In this mode new rows go into a log beside the database first, so `shop.db` itself may look
  // unchanged after the insert. The change still has to be listed under `shop.db`, without the
  // log's own files.
  server.pragma("journal_mode = WAL");
  server.exec("CREATE TABLE customers (name TEXT); INSERT INTO customers VALUES ('Ada')");
  const { changes } = await recordChange({ folder, record: "seed" }, wholeProject, async () =>
    server.exec("INSERT INTO customers VALUES ('Ben')"),
  );
  expect(changes.map(({ path }) => path)).toEqual(["shop.db"]);
  server.exec("INSERT INTO customers VALUES ('Cleo')");
  await withoutFormerLogs(
    folder,
    async () => carryOut(folder, await planReversal(folder, changes)),
    ["shop.db"],
  );
  // The former connection is still open and can write on, but its row must not reach the restored
  // database. A new connection finds only Ada, as before the recorded insert.
  server.exec("INSERT INTO customers VALUES ('Lost')");
  const next = new Sqlite(join(folder, "shop.db"));
  expect(next.prepare("SELECT name FROM customers").pluck().all()).toEqual(["Ada"]);
  next.close();
});

test.each([
  ["", "\n", "false"],
  [" with the line ends of Windows", "\r\n", "true"],
])("what others have committed stays in edited files%s", async (_, end, autocrlf) => {
  // Commits need a name and an address. Giving them here makes the test independent of the git
  // settings of the machine.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], {
      cwd: folder,
      stdio: "ignore",
    });
  // The empty last item gives the fifth line its line end too.
  const text = (first: string, last: string) => [first, 2, 3, 4, last, ""].join(end);
  const commitBoth = (first: string) => {
    write({ "edited.txt": text(first, "5"), "formatted.txt": text(first, "5") });
    git("add", ".");
    git("commit", "-qm", first);
  };
  git("init", "-q", "-b", "main");
  // With "true", git stores plain line feeds and checks files out with those of Windows, so a file
  // differs in its bytes from what git holds.
  git("config", "core.autocrlf", autocrlf);
  commitBoth("old");
  git("checkout", "-q", "-b", "theirs");
  commitBoth("theirs");
  git("checkout", "-q", "main");
  write({ "edited.txt": text("old", "mine") });
  const changes = await change(wholeProject, () => {
    // Lays the edit "mine" aside, moves `main` on to "theirs" and applies the edit again. The
    // first line of `edited.txt` thus comes from the others' commit, and the last one from the
    // user.
    git("merge", "-q", "--ff-only", "--autostash", "theirs");
    write({ "formatted.txt": text("theirs", "formatted") });
  });
  expect(read("edited.txt")).toBe(text("theirs", "mine"));

  // What the merge brought in is left out, so only the command's own work is reversed:
  // `formatted.txt` gets its 5 back but keeps "theirs".
  const own = changes.filter(({ isMoved }) => !isMoved);
  await carryOut(folder, await planReversal(folder, own));
  expect(read("edited.txt")).toBe(text("theirs", "mine"));
  expect(read("formatted.txt")).toBe(text("theirs", "5"));
});

test("edits that a long command throws away are not taken for the user's work during it", async () => {
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder, stdio: "ignore" });
  const commit = (text: string) => {
    write({ "committed.txt": text, "edited.txt": text, "older.txt": text, "popped.txt": text });
    git("add", ".");
    git("-c", "user.name=A", "-c", "user.email=a@b.c", "commit", "-qm", text);
  };
  git("init", "-q");
  for (const text of ["one", "two", "three"]) commit(text);
  write({ "edited.txt": "edited", "older.txt": "edited" });
  const changes = await change(wholeProject, async () => {
    // Goes from "three" to "two" and discards both edits. The next line counts from there, so
    // `older.txt` becomes "one". These texts are all in git's history, and so are no sign of
    // somebody's work.
    git("reset", "-q", "--hard", "HEAD~1");
    git("checkout", "-q", "HEAD~1", "--", "older.txt");
    // No commit holds this text, so it may well be the user's, and it is the one file in doubt.
    write({ "popped.txt": "mine" });
    await wait(2100);
  });
  const doubts = changes.map(({ path, isDoubtful = false }) => [path, isDoubtful]);
  expect(Object.fromEntries(doubts)).toEqual({
    "committed.txt": false,
    "edited.txt": false,
    "older.txt": false,
    "popped.txt": true,
  });
});

test("after a kill in the middle of a command it is known what it had done", async () => {
  write({ "page.txt": "one" });
  // This work never ends, so the end of the step is never recorded, just as after a kill.
  void change(wholeProject, () => new Promise(() => {}));
  const steps = join(root, "data/changes/records", `turn-${count}`);
  // A step is written under another name first.
  const isThere = () => existsSync(steps) && readdirSync(steps).some((one) => /^\d/.test(one));
  // The state before the command must be on disk before `page.txt` changes, or "two" might be
  // taken for the former text.
  await expect.poll(isThere).toBe(true);
  write({ "page.txt": "two" });
  const [step = ""] = readdirSync(steps);
  // As if another host had written it.
  renameSync(join(steps, step), join(steps, `0${step}`));
  await takeBack();
  expect(read("page.txt")).toBe("one");
});

test("what is replaced for good is kept under its own name", async () => {
  write({ "dir/a.txt": "a", "b.txt": "b" });
  const { warning } = await replaceFiles(folder, async ({ keepFiles, place }) => {
    await keepFiles(["missing.txt"]);
    expect(place()).toBeNull();
    await keepFiles(["b.txt"]);
    // Remembered because `b.txt` is kept a second time below. That copy must not replace this one:
    // "b" stays here, and "again" is found in the later place.
    const first = place()!;
    write({ "b.txt": "again" });
    // As after a staged rename of a file "dir" to "dir/a.txt".
    await keepFiles(["dir/a.txt", "dir", "b.txt", "missing.txt"], { move: true });
    const texts = ["b.txt", "dir/a.txt"].map((path) => readFileSync(join(first, path), "utf8"));
    expect(texts).toEqual(["b", "a"]);
    expect(readFileSync(join(place()!, "b.txt"), "utf8")).toBe("again");
  });
  expect([read("dir"), read("b.txt")]).toEqual([null, null]);
  // `dir` stands for `dir/a.txt` as well, and `missing.txt` is not named, since nothing of it was
  // replaced.
  expect(warning).toContain("Changes in b.txt, dir were replaced.");
});

test("after a kill, what an operation has moved away is back, unless something has taken its place", async () => {
  write({ "dir/a.txt": "a", "b.txt": "b", "c.txt": "c" });
  const moved = Promise.withResolvers<void>();
  void replaceFiles(folder, async ({ keepFiles }) => {
    await keepFiles(["dir", "dir/a.txt", "b.txt", "c.txt"], { move: true });
    // Takes the place of the file that was moved away, so `b.txt` must not be put back over it.
    write({ "b.txt": "committed" });
    moved.resolve();
    await new Promise(() => {});
  });
  await moved.promise;
  expect(readdirSync(folder)).toEqual(["b.txt"]);
  await putBackMoved();
  expect(["dir/a.txt", "b.txt", "c.txt"].map(read)).toEqual(["a", "committed", "c"]);
  // The user may delete it now.
  remove("c.txt");
  // A second run must find nothing left to do. Otherwise a file that the user has deleted since
  // would return.
  await putBackMoved();
  expect(read("c.txt")).toBeNull();
});

test("when one file can't be moved away, those before it come back", async () => {
  write({ "a.txt": "a", "dir/b.txt": "b" });
  const work = replaceFiles(folder, async ({ keepFiles, place }) => {
    await keepFiles(["a.txt"], { move: true });
    // A file named `dir` stands where the folder for `dir/b.txt` has to be made, so the second
    // move fails after `a.txt` has already gone.
    writeFileSync(join(place()!, "dir"), "in the way");
    await keepFiles(["dir/b.txt"], { move: true });
  });
  await expect(work).rejects.toThrow(/dir'$/);
  expect(["a.txt", "dir/b.txt"].map(read)).toEqual(["a", "b"]);
});

test("while many files are taken back, each is always there: a kill may come at any moment", async () => {
  const names = Array.from({ length: 300 }, (_, index) => `${index}.txt`);
  const texts = (text: string) => Object.fromEntries(names.map((name) => [name, text]));
  write(texts("old"));
  await change(names, () => write(texts("new")));
  const plan = await planReversal(folder, (await readRecord(`turn-${count}`))!);
  const work = carryOut(folder, plan);
  // `pause` gives undefined and `carryOut` an object, so the loop looks between its steps until
  // the work is done. A reversal that removed a file before writing it anew could be caught here.
  while (!(await Promise.race([work, pause()])))
    expect(names.filter((name) => !existsSync(join(folder, name)))).toEqual([]);
  expect((await work).changed).toHaveLength(names.length);
});

test("an operation that fails says where that is which it has replaced already", async () => {
  write({ "a.txt": "a", "b.txt": "b" });
  const fail = (replaces: boolean) =>
    replaceFiles(folder, async ({ keepFiles }) => {
      await keepFiles(["a.txt", "b.txt"]);
      if (replaces) write({ "b.txt": "new" });
      throw new Error("The disk is full");
    });
  // Nothing was replaced, so the message ends as it was thrown. In the other case it goes on to
  // name the files and the folder that holds their copies.
  await expect(fail(false)).rejects.toThrow(/full$/);
  await expect(fail(true)).rejects.toThrow(
    /full\. Changes in a.txt, b.txt .* kept in the folder \//,
  );
});
