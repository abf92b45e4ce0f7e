/*
 * Plays the successive requests of a chat through `continueCodebase` and checks which text is
 * repeated, told as a change or sent anew. What was sent is kept in the module between calls, so
 * the calls within a test build on each other in order, and each test takes a key of its own.
 */
import { expect, test } from "vitest";
import { OMITTED_CONTENT_MARKER } from "./extract-codebase.ts";
import { continueCodebase } from "./sent-codebase.ts";

const long = (text: string) => text.repeat(400);

/** What a request holds, for files that are written as `a=text b=text`. */
function request(key: string, files: string, ids: number[]) {
  const shown = files.split(" ").map((file) => {
    const [path = "", content = ""] = file.split("=");
    return { path, content };
  });
  const { codebase, changes } = continueCodebase(key, shown, { ids, own: ids.at(-1)!, room: 9999 });
  // A prompt with nothing to tell has no entry in the map.
  return { codebase, changes: ids.map((id) => changes.get(id) ?? "") };
}

test("a prompt tells which files have changed since the one before, and all else is repeated", () => {
  // These 400 characters raise the limit for outdated text to about 101, so the few small changes
  // below don't cause a fresh codebase.
  const stable = `a=${long("a")}`;
  const { codebase, changes } = request("1", `${stable} b=old c=c`, [1]);
  expect([codebase, changes]).toEqual([expect.stringContaining("old"), [""]]);

  const second = request("1", `${stable} b=new d=d`, [1, 3]);
  expect(second.codebase).toBe(codebase);
  expect(second.changes[1]).toMatch(/changed since then.*"b">\nnew\n.*"d">\nd\n.*gone: c$/s);

  const third = request("1", `${stable} b=new d=d e=e`, [1, 3, 5]);
  expect(third.changes.slice(0, 2)).toEqual(second.changes);
  // `b` and `d` count as known from prompt 3, though the codebase still holds the old `b`.
  expect(third.changes[2]!.match(/(?<=path=")\w/g)).toEqual(["e"]);

  // The second prompt was undone, and with it what it had told.
  const undone = request("1", `${stable} b=new`, [1, 7]);
  expect(undone.codebase).toBe(codebase);
  expect(undone.changes[1]).toMatch(/"b">\nnew\n.*gone: c$/s);
});

test("the codebase is sent anew once much of it is outdated", () => {
  request("3", `a=${long("a")} b=${long("b")}`, [1]);
  // Replacing `b` makes 400 characters outdated, above the limit of 200, a quarter of 800.
  const { codebase, changes } = request("3", `a=${long("a")} b=${long("c")}`, [1, 2]);
  expect(codebase).toContain(long("c"));
  expect(codebase).not.toContain("bb");
  const holdsChanges = expect.stringContaining("already holds every change");
  expect(changes).toEqual(["", holdsChanges]);

  const next = request("3", `a=${long("a")} b=${long("c")} d=d`, [1, 2, 3]);
  expect(next.changes).toEqual(["", changes[1], expect.stringContaining('"d"')]);
});

test("no picture counts as gone because there is no room for its name any more", () => {
  const pictures = Array.from({ length: 100 }, (_, index) => `tiles/${index}.png`);
  const files = (paths: string[]) =>
    paths.map((path) => ({ path, content: OMITTED_CONTENT_MARKER }));
  const first = { ids: [1], own: 1, room: 9999 };
  expect(continueCodebase("4", files(pictures), first).codebase).toContain("99.png");
  // The smaller room shortens only the listing: changes are found by comparing the stored files,
  // not the formatted text.
  const later = { ids: [1, 3], own: 3, room: 500 };
  const { codebase, changes } = continueCodebase("4", files([...pictures, "new.png"]), later);
  expect(codebase).toContain("tiles (100 files)");
  expect(changes.get(3)).toMatch(/: new.png$/);
});
