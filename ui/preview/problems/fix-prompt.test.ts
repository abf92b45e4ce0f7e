/*
 * Checks the text that goes to the model, both for a list that fits and for one that must be cut.
 */
import { expect, test } from "vitest";
import { describeProblems } from "./fix-prompt.ts";

const problem = { file: "a.ts", line: 1, column: 2, message: "No types", code: 7016, snippet: "x" };

test("asks for all problems that fit, and names the number of the others", () => {
  const { log } = describeProblems([problem, problem]);
  expect(log).toBe("1. a.ts:1:2 - No types (TS7016)\nx\n\n2. a.ts:1:2 - No types (TS7016)\nx");
  // 3,000 such items come to about 110,000 characters, so well over 1,000 are left out, hence the
  // four digits expected below.
  const long = describeProblems(Array.from({ length: 3000 }, () => problem)).log;
  expect(long.length).toBeLessThanOrEqual(40_000);
  expect(long).toMatch(/\n\[\d{4} more errors\. Mend these first, then check again\.\]$/);
});
