/*
 * Pins down the schedule labels, the reading of custom minutes and the rounding of ages. Phrases
 * are turned into text with String before they are compared.
 */
import { expect, test } from "vitest";
import {
  lastRunLabel,
  presetToScheduleMinutes,
  scheduleLabel,
  scheduleMinutesLabel,
} from "./schedules.ts";

// 90 is no whole number of hours and stays in minutes. 43,200 is a preset in the sidebar only, so
// the page builds its label from the interval.
test.each([
  [null, "Manual", "Manual"],
  [90, "Every 90 min", "Every 90 min"],
  [120, "Every 2 hours", "Every 2h"],
  [1440, "Daily", "24 hr"],
  [43_200, "Every 30 days", "30 days"],
])("%s minutes read %s on the page and %s in the sidebar", (minutes, onPage, inSidebar) => {
  expect([scheduleMinutesLabel(minutes), scheduleLabel(minutes)].map(String)).toEqual([
    onPage,
    inSidebar,
  ]);
});

test("a custom interval is a whole number above 0", () => {
  const read = (text: string) => presetToScheduleMinutes("custom", text);
  expect(["", "0", "-5", "2.5", "90"].map(read)).toEqual([null, null, null, null, 90]);
  // The text is ignored unless the preset is "custom".
  expect(presetToScheduleMinutes("manual", "90")).toBeNull();
});

test("the age of a run is rounded down", () => {
  // The run lies at time 0, so each number is its age in minutes; -5 is a run in the future, and
  // 1500 is 25 hours.
  const labels = [-5, 0.9, 59, 61, 1500].map((minutes) =>
    String(lastRunLabel(new Date(0), minutes * 60_000)),
  );
  expect(labels).toEqual(["Just now", "Just now", "59m ago", "1h ago", "1d ago"]);
});
