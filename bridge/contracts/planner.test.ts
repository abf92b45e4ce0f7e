/*
 * Checks the planner's input schemas and the scopes that starting a mission refreshes, without
 * running any handler.
 */
import { expect, test } from "vitest";
import { missionContracts } from "./mission.ts";
import { plannerContracts } from "./planner.ts";

const { createTask, updateTask } = plannerContracts;

test("a new card gets its defaults, a changed one keeps what is not named", () => {
  expect(createTask.input.parse({ title: " Ship it " })).toEqual({
    title: "Ship it",
    description: "",
    status: "todo",
    priority: "medium",
  });
  // No defaults appear in an update, and null survives as a value distinct from absence.
  expect(updateTask.input.parse({ taskId: 1, dueAt: null })).toEqual({ taskId: 1, dueAt: null });
  // Spaces are trimmed before the length counts, so the first title is empty; the second is one
  // over the limit of 180.
  for (const title of ["   ", "x".repeat(181)]) {
    expect(createTask.input.safeParse({ title }).success).toBe(false);
  }
});

test("a mission of no project refreshes every planner board", () => {
  const refreshed = (projectId?: number | null) =>
    missionContracts.startMission.invalidates?.({ slug: "launch", projectId }, undefined as never);
  const tasks = { family: "tasks" };
  expect(refreshed(3)).toEqual([
    { family: "missions", projectId: 3 },
    { family: "planner", appId: 3 },
    tasks,
  ]);
  // The missions scope keeps an explicit null, while the planner scope drops its `appId` key.
  for (const none of [null, undefined]) {
    expect(refreshed(none)).toEqual([
      { family: "missions", projectId: null },
      { family: "planner" },
      tasks,
    ]);
  }
});
