/*
 * Checks runTaskGraph against a fake spawner that records each request and answers with an
 * envelope built from it. The goal of a subtask arrives as the description of its request, and the
 * fake returns that as the status, so each case steers the outcomes through its goals. The cases
 * then compare the combined outputs, figures and requests.
 */
import { expect, test } from "vitest";
import type { SubAgentRequest } from "./request.ts";
import { runTaskGraph, type TaskGraphSubtask } from "./task-graph.ts";

/** Each subtask ends with the status that its goal names. */
async function run(subtasks: TaskGraphSubtask[]) {
  const requests: SubAgentRequest[] = [];
  const result = await runTaskGraph({ subtasks }, async (request) => {
    requests.push(request);
    // The rejection must turn into a blocked outcome and not end the whole graph.
    if (request.description === "throws") throw new Error("Disk full");
    const outputs =
      request.description === "blocked" ? { error: "no" } : { result: `did ${requests.length}` };
    const actionsTaken = [{ tool: "execute_command" }];
    return JSON.stringify({
      taskId: `agent-task:${requests.length}`,
      status: request.description,
      outputs,
      ...(request.description === "blocked" && { actionsTaken }),
      inputTokens: 10,
      outputTokens: 1,
      costUsd: 0.1,
    });
  });
  return {
    ...(JSON.parse(result) as { status: string; outputs: Record<string, string> }),
    requests,
  };
}

test("passes outputs on, also partial ones, and sums the figures", async () => {
  const result = await run([
    { id: "c", goal: "complete", depends_on: ["a", "b"], context: "Mine" },
    { id: "a", goal: "partial" },
    { id: "b", goal: "complete" },
  ]);
  // The third request is that of c, though it is listed first: it waits for a and b, which start
  // in list order and so answer "did 1" and "did 2".
  expect(result.requests[2]?.context).toBe("Mine\n\nPrevious outputs:\n[a]: did 1\n\n[b]: did 2");
  // Three times 0.1 adds up to 0.30000000000000004 in floating point, so the exact 0.3 also tests
  // the rounding.
  expect(result).toMatchObject({
    status: "partial",
    taskIds: { a: "agent-task:1" },
    inputTokens: 30,
    outputTokens: 3,
    costUsd: 0.3,
  });
});

test("names what a blocked subtask has done", async () => {
  expect((await run([{ id: "a", goal: "blocked" }])).outputs).toEqual({
    a: 'ERROR: no\nAlready done: [{"tool":"execute_command"}]',
  });
});

test("skips everything behind a blocked subtask, in whatever order it is listed", async () => {
  const { outputs, requests } = await run([
    { id: "c", depends_on: ["b"] },
    { id: "b", depends_on: ["a"] },
    { id: "a", goal: "throws" },
  ]);
  expect(requests).toHaveLength(1);
  expect(outputs).toEqual({
    a: "ERROR: Error: Disk full",
    b: 'ERROR: Skipped "b" because upstream dependency "a" was blocked.',
    c: 'ERROR: Skipped "c" because upstream dependency "b" was blocked.',
  });
});

// A subtask without a goal sends an empty status, which is read as complete. The cycle is still
// partial, since only one of its three subtasks has an outcome.
test.each([
  [
    "a cycle",
    [{ id: "a", depends_on: ["b"] }, { id: "b", depends_on: ["a"] }, { id: "c" }],
    "partial",
    ["c"],
  ],
  ["an unknown dependency", [{ id: "a", depends_on: ["x"] }], "partial", []],
  ["a shared id", [{ id: "a" }, { id: "a" }], "partial", ["a"]],
  ["missing ids", [{}, {}], "complete", ["subtask-1", "subtask-2"]],
  ["no subtasks", [], "complete", []],
])("ends with %s", async (_what, subtasks, status, ids) => {
  const result = await run(subtasks);
  expect([result.status, Object.keys(result.outputs)]).toEqual([status, ids]);
});
