import { expect, test } from "vitest";
import type { TestCaseResult } from "#bridge/shared/test-results.ts";
import {
  beginTestRun,
  fileStatus,
  finishTestRun,
  idleRunState,
  type TestPanelRunState,
  type TestRun,
  testStatus,
} from "./run-state.ts";

const testFile = "e2e-tests/cart.spec.ts";
const tests = [
  { title: "adds", line: 3 },
  { title: "removes", line: 9 },
];
const spec = { file: testFile, tests };
const specs = [spec];

/**
 * The same `run` object goes to both calls, because the finish compares it by identity. The result
 * names only "cart.spec.ts", which resolves to the listed path by its ending.
 */
function runOne(state: TestPanelRunState, result: TestCaseResult) {
  const run = { testFile, testLine: result.line };
  const results = [{ file: "cart.spec.ts", status: result.status, tests: [result] }];
  return finishTestRun(beginTestRun(state, specs, run), specs, run, { results });
}

test("runs of single tests add up to their file's result, also after a test has moved", () => {
  const first = runOne(idleRunState, { title: "adds", line: 3, status: "passed" });
  const second = runOne(first, { title: "removes", line: 7, status: "failed" });
  const third = runOne(second, { title: "removes", line: 9, status: "passed" });
  expect([first, second, third].map((state) => fileStatus(state, testFile))).toEqual([
    "partial",
    "failed",
    "passed",
  ]);
});

test("a result stays with its test when an edit above moves that", () => {
  const passed = runOne(idleRunState, { title: "adds", line: 3, status: "passed" });
  const state = runOne(passed, { title: "removes", line: 9, status: "failed" });
  const moved = tests.map(({ title, line }) => ({ title, line: line + 6 }));
  const statuses = moved.map((one) => testStatus(state, { file: testFile, tests: moved }, one));
  expect(statuses).toEqual(["passed", "failed"]);
});

test.each<[TestRun, string[]]>([
  [{}, ["running", "running"]],
  [{ testFile, testLine: 9 }, ["passed", "running"]],
  [{ testFile, grep: "^rem" }, ["passed", "running"]],
  [{ testFile, grep: "(" }, ["running", "running"]],
  [{ testFile: "e2e-tests/other.spec.ts" }, ["passed", "not-run"]],
])("during the run %j the tests are %j", (run, statuses) => {
  const earlier = runOne(idleRunState, { title: "adds", line: 3, status: "passed" });
  const state = beginTestRun(earlier, specs, run);
  expect(tests.map((one) => testStatus(state, spec, one))).toEqual(statuses);
});

test("a line that a loop makes several tests of fails with one of them", () => {
  const both = (["passed", "failed"] as const).map((status) => ({
    title: status,
    line: 3,
    status,
  }));
  const result = { file: testFile, status: "failed" as const, tests: both };
  const run = {};
  const state = finishTestRun(beginTestRun(idleRunState, specs, run), specs, run, {
    results: [result],
  });
  expect(testStatus(state, spec, tests[0]!)).toBe("failed");
});

// The second `{}` equals the first but is another object, so it counts as another run. `toBe` also
// checks that the very same state comes back.
test("the end of a run that was replaced changes nothing", () => {
  const state = beginTestRun(idleRunState, specs, {});
  const stopped = { infraError: { message: "Test run stopped." } };
  expect(finishTestRun(state, specs, {}, stopped)).toBe(state);
});
