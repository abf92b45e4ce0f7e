/*
 * Checks the filters of the board and the end of a column on one small set of cards, against a
 * fixed time.
 */
import { expect, test } from "vitest";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { type BoardFilter, endOfColumn, filterCards, noFilter } from "./board.ts";

const now = 1000;

/**
 * The defaults pass each filter except those by deadline, so a test card names only what matters
 * to it.
 */
const card = (fields: Partial<PlannerTask>): PlannerTask => ({
  id: 1,
  appId: null,
  title: "",
  description: "",
  status: "todo",
  priority: "medium",
  dueAt: null,
  position: 0,
  botName: null,
  missionSlug: null,
  missionMilestoneId: null,
  createdAt: new Date(0),
  updatedAt: new Date(0),
  ...fields,
});

const cards = [
  card({ title: "Late", dueAt: new Date(now - 1), priority: "high" }),
  card({ title: "Soon", dueAt: new Date(now + 1), description: "Call Ada", position: 7 }),
  card({ title: "Finished", dueAt: new Date(now - 1), status: "done" }),
  card({ title: "Some day", status: "backlog" }),
];

// The search covers trimming, case and the description at once. "Finished" is past its deadline
// but done, so both deadline filters leave it out.
test.each<[Partial<BoardFilter>, string[]]>([
  [{ search: " ADA " }, ["Soon"]],
  [{ priority: "high" }, ["Late"]],
  [{ deadline: "open" }, ["Late", "Soon"]],
  [{ deadline: "overdue" }, ["Late"]],
])("the filter %o leaves %o", (filter, titles) => {
  expect(filterCards(cards, { ...noFilter, ...filter }, now).map(({ title }) => title)).toEqual(
    titles,
  );
});

// "Late" is at 0 and "Soon" at 7, so the next place is 8, although the column has two cards. An
// empty column begins at 0.
test("the end of a column is past its gaps", () => {
  expect([endOfColumn(cards, "todo"), endOfColumn(cards, "in_progress")]).toEqual([8, 0]);
});
