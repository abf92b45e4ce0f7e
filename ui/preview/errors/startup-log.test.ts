/*
 * Pins down how console entries become startup errors, display levels, a latest line and a prompt
 * for the model. Most tests build on one shared log, whose timestamps are the array indexes, and
 * vary the entries or the exit around it. The cases cover where an attempt begins, which output
 * counts as a reason, and how much of it is handed on.
 */
import { expect, test } from "vitest";
import { startingAgain } from "#bridge/shared/machines/app-run.ts";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import {
  describeStartupErrors,
  findLatestNews,
  readStartupLog,
  startupLogDisplayLevel,
} from "./startup-log.ts";

/**
 * The marker sits at index 1, so the attempt starts at timestamp 1 and the entry at 0 falls
 * outside it. "Broken" comes twice, first behind a deprecation warning that is stripped off.
 */
const lines: [ConsoleEntry["level"], string][] = [
  ["error", "Of the attempt before"],
  ["info", "Restarting app..."],
  ["error", "(node:1) DeprecationWarning: punycode\n(Use `node --trace-deprecation ...`)\n"],
  ["error", "(node:1) DeprecationWarning: punycode\nBroken"],
  ["info", "ERR_PNPM_FETCH_404 left-pad\nNot found"],
  ["error", "Broken"],
  ["error", "\nNode.js v20.20.2\n"],
  ["info", "\n"],
];
const log = lines.map(([level, message], timestamp): ConsoleEntry => ({
  appId: 1,
  type: "server",
  level,
  message,
  timestamp,
}));

test("counts each error of the newest attempt once, whichever stream it came on, and none of the page", () => {
  // Takes its `error` level and timestamp from entry 3, so it is listed among the entries, but its
  // `client` type keeps it out of the errors.
  const ofPage = { ...log[3]!, type: "client" as const, message: "Clicked" };
  const exit = { exitCode: 1, timestamp: 9 };
  const { entries, errors, latestLine } = readStartupLog([...log, ofPage], exit);
  // Six server entries from timestamps 1 to 6, then the page's own. The blank one at 7 is dropped.
  expect(entries.map(startupLogDisplayLevel)).toEqual([
    "info",
    "warn",
    "error",
    "error",
    "error",
    "error",
    "error",
  ]);
  // The second "Broken" is the one kept, which puts it after the pnpm error. The Node.js version
  // line counts as no error.
  expect(errors).toEqual(["ERR_PNPM_FETCH_404 left-pad\nNot found", "Broken"]);
  expect(latestLine).toBe("ERR_PNPM_FETCH_404 left-pad");
});

test("an error on standard output counts where nothing else tells why the server has ended", () => {
  // Spreads entry 3 for its `server` type; timestamps run up from 10, below the exit at 20.
  const print = (...texts: [ConsoleEntry["level"], string][]) =>
    texts.map(([level, message], index) => ({ ...log[3]!, level, message, timestamp: 10 + index }));
  const exit = { exitCode: 1, timestamp: 20 };
  const failure = [
    ["info", "> turbo run dev --port 32101"],
    ["info", "No database"],
    ...Array.from({ length: 12 }, (_, line) => ["info", `at line ${line}`] as const),
  ] as const;
  // Matches the closing note, so it alone doesn't tell a reason and the standard output is added
  // after it.
  const note = ["error", "npm error Lifecycle script `dev` failed"] as const;
  const { errors } = readStartupLog(
    print(...failure.map((line) => [...line] as [ConsoleEntry["level"], string]), [...note]),
    exit,
  );
  expect(errors.at(-1)).toMatch(/^> turbo run dev --port 32101\nNo database\nat line 0\n/);
  expect(describeStartupErrors(errors).prompt).toContain("Do not change a script for their sake");
  // The marker at timestamp 11 starts a new attempt, which leaves out the error at 10.
  const again = print(
    ["error", "unexpected argument '--port'"],
    ["info", startingAgain],
    ["error", "Broken"],
  );
  expect(readStartupLog(again, exit).errors).toEqual(["Broken"]);
});

test("the newest message is the reason of a failure, not what a package manager adds to it", () => {
  const closing = ["npm error A complete log of this run can be found in: /a.log", "npm error\n"];
  const all = ["Starting", "npm error 404 Not Found", ...closing].map((message) => ({
    ...log[3]!,
    message,
  }));
  expect(findLatestNews(all)?.message).toBe("npm error 404 Not Found");
});

// In turn: no exit, an exit without failure, and a failure at 0, before the attempt that starts at
// 1.
test.each([null, { exitCode: 0, timestamp: 9 }, { exitCode: 1, timestamp: 0 }])(
  "errors are no failure with the exit %j",
  (exit) => expect(readStartupLog(log, exit).errors).toEqual([]),
);

// The second message holds two remarks around a real error; since something is left once they are
// removed, it stays an `error`.
test.each([
  ["npm notice New major version of npm available!", "warn"],
  ["npm warn deprecated a@1\nnpm error 404 Not Found\nnpm notice", "error"],
])("%j is shown as %s", (message, level) =>
  expect(startupLogDisplayLevel({ ...log[3]!, message })).toBe(level),
);

// Of 12 messages the first two are dropped, hence "2 additional". Colour codes go before the cut,
// so all 2000 characters kept are "x".
test("the prompt holds the last ten excerpts, without colour codes and cut to length", () => {
  const { prompt, log: excerpts } = describeStartupErrors(
    Array.from({ length: 12 }, (_, n) => (n < 2 ? "Old" : `\x1b[31m${"x".repeat(2001)}`)),
  );
  expect(prompt).toMatch(
    /^The app failed to start. We ran into 10 error.*\n\n2 additional error\(s\) omitted.\n\n/s,
  );
  expect(excerpts).not.toContain("Old");
  expect(excerpts).toContain(`"index": 10,\n    "message": "${"x".repeat(2000)}\\n[truncated]"`);
});
