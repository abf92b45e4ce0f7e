/*
 * Runs real git steps in a temporary repository, then checks which files count as moved or
 * replaced since a position that was read before those steps.
 */
import { expect, test, vi } from "vitest";
import { gitListMoved, gitListReplaced, readPosition } from "./position.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({ "page.txt": "one\n" });
const commitOwn = [
  ["add", "own.txt"],
  ["commit", "--quiet", "--message", "Own"],
];
const theirs = ["new.txt", "page.txt"];

test.each([
  ["a merge", [["merge", "--quiet", "theirs"]], theirs],
  ["a rebase", [["rebase", "--quiet", "theirs"]], theirs],
  ["a merge before an own commit", [["merge", "--quiet", "theirs"], ...commitOwn], theirs],
  ["own commits", [...commitOwn, ["commit", "--quiet", "--amend", "--message", "Better"]], []],
  ["an own commit on a new branch", [["checkout", "--quiet", "-b", "feature"], ...commitOwn], []],
  // What only this branch had is gone by the program's own doing.
  ["a reset", [["reset", "--quiet", "--hard", "theirs"]], theirs],
])(
  "%s moves only what others have committed, whatever their clock says",
  async (_, steps, files) => {
    const { path } = app;
    app.git("checkout", "--quiet", "-b", "theirs");
    // Dated far ahead, this commit looks newer than those made after it, so going by dates would
    // mislead.
    vi.stubEnv("GIT_COMMITTER_DATE", "2090-01-01T00:00:00Z");
    app.commit({ "page.txt": "theirs\n", "new.txt": "new\n" });
    vi.stubEnv("GIT_COMMITTER_DATE", undefined);
    app.git("checkout", "--quiet", "main");
    // Both branches now have a commit of their own, so the merge cannot fast-forward and the
    // rebase has one to replay.
    app.commit({ "mine.txt": "mine\n" });

    const from = (await readPosition(path))!;
    app.write({ "own.txt": "own\n" });
    for (const args of steps) app.git(...args);
    expect([...(await gitListMoved({ path, from })).keys()].toSorted()).toEqual(files);
  },
);

test("a file that is back as it was has been replaced, too", async () => {
  const { path } = app;
  app.git("checkout", "--quiet", "-b", "theirs");
  app.commit({ "page.txt": "theirs\n" });
  const from = (await readPosition(path))!;
  // page.txt goes from "theirs" to "one" and back, so comparing both ends shows nothing; only the
  // single steps do. The commit of own.txt after them must not count.
  for (const branch of ["main", "theirs"]) app.git("checkout", "--quiet", branch);
  app.write({ "own.txt": "own\n" });
  for (const args of commitOwn) app.git(...args);
  expect(await gitListReplaced({ path, from })).toEqual(["page.txt"]);
});
