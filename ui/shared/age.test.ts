/*
 * Compares the texts for a table of dates with one fixed noon. A date 40 seconds ahead is expected
 * to read like one just past.
 */
import { expect, test } from "vitest";
import { ageText } from "./age.tsx";

const now = new Date(2026, 2, 10, 12, 0);

test.for([
  [new Date(2026, 2, 10, 12, 0, 40), "moments ago"],
  [new Date(2026, 2, 10, 11, 59, 50), "moments ago"],
  [new Date(2026, 2, 10, 11, 58, 50), "1 minute ago"],
  [new Date(2026, 2, 10, 9, 30), "2 hours ago"],
  [new Date(2026, 2, 9, 1), "1 day ago"],
  [new Date(2026, 1, 26), "12 days ago"],
] as const)("%s is %s", ([date, text]) => {
  expect(ageText(date, Number(now))).toBe(text);
});
