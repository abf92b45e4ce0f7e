/*
 * Translates between a schedule stored in minutes, where null means manual, and the presets and
 * words shown for it. Each preset table works in both directions: the form offers its entries as
 * choices, and a label is looked up in it before any other wording is tried. Minutes without an
 * entry become "custom" in the form, and in a label they are put into days, hours or minutes by
 * intervalOf. The results are phrases, which the caller still has to turn into text.
 */
import { shortAge } from "#ui/shared/age.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
// The page and the sidebar each have their own presets and words for a schedule.

const hour = 60;
const day = 24 * hour;

/** A number of minutes, or one of the two words. */
export type PresetKey = number | "manual" | "custom";

export interface SchedulePreset {
  /**
   * A number is the minutes between two runs and is stored as it is.
   */
  value: PresetKey;
  label: Phrase;
  description: Phrase;
}

/**
 * The numbers come to 60, 1440 and 10,080 minutes. There is no entry for 30 days, so a task with
 * 43,200 minutes opens as "custom" in the page's form.
 */
export const taskSchedulePresets: SchedulePreset[] = [
  {
    value: "manual",
    label: phrase("home:automation.tasks.manual"),
    description: phrase("home:automation.tasks.runOnDemand"),
  },
  {
    value: hour,
    label: phrase("home:automation.tasks.hourly"),
    description: phrase("home:automation.tasks.every60Min"),
  },
  {
    value: day,
    label: phrase("home:automation.tasks.daily"),
    description: phrase("home:automation.tasks.every24H"),
  },
  {
    value: 7 * day,
    label: phrase("home:automation.tasks.weekly"),
    description: phrase("home:automation.tasks.every7Days"),
  },
  {
    value: "custom",
    label: phrase("common:custom"),
    description: phrase("home:automation.tasks.setInterval"),
  },
];

/**
 * Has an entry for 30 days, so here the same 43,200 minutes open as a preset.
 */
export const sidebarSchedulePresets: SchedulePreset[] = [
  {
    value: "manual",
    label: phrase("home:automation.tasks.manual"),
    description: phrase("home:automation.tasks.onDemand"),
  },
  {
    value: hour,
    label: phrase("home:automation.tasks.n60Min"),
    description: phrase("home:automation.tasks.everyHour"),
  },
  {
    value: day,
    label: phrase("home:automation.tasks.n24Hr"),
    description: phrase("home:automation.tasks.everyDay"),
  },
  {
    value: 7 * day,
    label: phrase("home:automation.tasks.n7Days"),
    description: phrase("home:automation.tasks.everyWeek"),
  },
  {
    value: 30 * day,
    label: phrase("home:automation.tasks.n30Days"),
    description: phrase("home:automation.tasks.everyMonth"),
  },
  {
    value: "custom",
    label: phrase("common:custom"),
    description: phrase("home:automation.tasks.setInterval"),
  },
];

/**
 * Null is looked up as "manual". The "custom" entry is never found this way, because the value
 * searched for is a number or "manual".
 */
const findPreset = (presets: SchedulePreset[], minutes: number | null) =>
  presets.find(({ value }) => value === (minutes ?? "manual"));

export function scheduleMinutesToPreset(
  presets: SchedulePreset[],
  minutes: number | null,
): PresetKey {
  // 90 has no entry in either table and so becomes "custom".
  return findPreset(presets, minutes)?.value ?? "custom";
}

/** Null for a manual task, and for a custom text that is no whole number above 0. */
export function presetToScheduleMinutes(preset: PresetKey, customText: string): number | null {
  // Words and bad input need no check of their own: "manual" becomes NaN, an empty text 0 and
  // "2.5" a fraction, and the next line turns each of them into null. It also refuses numbers too
  // large to be exact.
  const minutes = Number(preset === "custom" ? customText : preset);
  return Number.isSafeInteger(minutes) && minutes > 0 ? minutes : null;
}

/** For the page. */
export function scheduleMinutesLabel(minutes: number | null): Phrase {
  // For 120 there is no preset, so the interval of 2 hours picks the key ending in "hours" with
  // count 2. The interval is undefined only for null, which the manual entry covers, so the check
  // for it is there mainly for the types.
  const other = intervalOf(minutes);
  const { label } = findPreset(taskSchedulePresets, minutes) ?? {};
  if (label || !other) return label ?? phrase("home:automation.tasks.manual");
  return phrase(`home:automation.tasks.every.${other.unit}`, { count: other.count });
}

/** For the sidebar. */
export function scheduleLabel(minutes: number | null): Phrase {
  // The same steps with the sidebar's table and the short keys: 120 reads "Every 2h", while 1440
  // stops at its preset.
  const other = intervalOf(minutes);
  const { label } = findPreset(sidebarSchedulePresets, minutes) ?? {};
  if (label || !other) return label ?? phrase("home:automation.tasks.manual");
  return phrase(`home:automation.tasks.everyShort.${other.unit}`, { count: other.count });
}

/** In the largest unit without a rest. */
function intervalOf(minutes: number | null) {
  if (minutes === null) return undefined;
  // Days must come before hours, since whole days are whole hours too: 2880 gives 2 days and not
  // 48 hours. 1500 fails here and gives 25 hours; 90 fails both tests and stays 90 minutes.
  if (minutes % day === 0) return { unit: "days", count: minutes / day } as const;
  if (minutes % hour === 0) return { unit: "hours", count: minutes / hour } as const;
  return { unit: "minutes", count: minutes } as const;
}

/**
 * The caller passes the time in milliseconds, so the label depends on nothing but its arguments.
 */
export function lastRunLabel(lastRunAt: Date | null, now: number): Phrase {
  return lastRunAt ? shortAge(lastRunAt, now) : phrase("home:automation.tasks.neverRun");
}
