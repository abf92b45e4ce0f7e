/*
 * Checks which paths a glob matches, how braces expand, and that hostile input to either stays
 * cheap.
 */
import { expect, test } from "vitest";
import { expandBraces, globToRegExp } from "./glob.ts";

test.each([
  ["src/*.ts", "src/a.ts", true],
  ["src/*.ts", "src/b/a.ts", false],
  ["src/*.ts", "src/.a.ts", false],
  ["src/**/*.t?x", "src/a.tsx", true],
  ["src/**/*.t?x", "src/b/c/a.tsx", true],
  ["**/b/**/d", "a/b/c/b/d", true],
  ["**/*.ts", "src/.git/a.ts", false],
  ["*a*ab", "caaab", true],
  ["[!a-c]*", "d", true],
  ["[!a-c]*", "b", false],
  ["app/\\[id\\].ts", "app/[id].ts", true],
  ["[z-a]", "z", false],
])("%s finds %s: %s", (glob, path, isFound) => {
  expect(globToRegExp(glob).test(path)).toBe(isFound);
});

test("no glob takes long", () => {
  const names = `${"*a".repeat(50)}*b`;
  // Counts the processor time of this thread in microseconds, so the limit below is one second,
  // however busy the machine is.
  const started = process.threadCpuUsage();
  // Holds no "b", so the match must fail, which is where backtracking would cost most.
  const path = `${"a".repeat(250)}/`.repeat(16) + "a".repeat(250);
  expect(globToRegExp(`**/${names}/**/${names}`).test(path)).toBe(false);
  // Thirty pairs would give 2 to the power of 30 globs; expansion stops once it has more than 200.
  expect(expandBraces("{a,b}".repeat(30)).length).toBeLessThan(300);
  // Longer than 4096 characters, it comes back unexpanded.
  expect(expandBraces(`{${",".repeat(1_000_000)}`)).toHaveLength(1);
  expect(globToRegExp("[".repeat(1_000_000)).test("[")).toBe(false);
  expect(process.threadCpuUsage(started).user).toBeLessThan(1_000_000);
});

test("braces stand for several globs", () => {
  // The inner braces are expanded first, which yields "a" twice; duplicates are dropped. Sorted,
  // since the order is not that of the text.
  expect(expandBraces("src/{a,{b,c}}.{js,ts}").toSorted()).toEqual(
    ["a.js", "a.ts", "b.js", "b.ts", "c.js", "c.ts"].map((name) => `src/${name}`),
  );
});
