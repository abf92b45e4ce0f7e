// The page and the sidebar each have their own presets and words for a schedule.

const hour = 60;
const day = 24 * hour;

/** A number of minutes, or one of the two words. */
export type PresetKey = number | "manual" | "custom";

export interface SchedulePreset {
  value: PresetKey;
  label: string;
  description: string;
}

export const taskSchedulePresets: SchedulePreset[] = [
  { value: "manual", label: "Manual", description: "Run on demand" },
  { value: hour, label: "Hourly", description: "Every 60 min" },
  { value: day, label: "Daily", description: "Every 24 h" },
  { value: 7 * day, label: "Weekly", description: "Every 7 days" },
  { value: "custom", label: "Custom", description: "Set interval" },
];

export const sidebarSchedulePresets: SchedulePreset[] = [
  { value: "manual", label: "Manual", description: "On demand" },
  { value: hour, label: "60 min", description: "Every hour" },
  { value: day, label: "24 hr", description: "Every day" },
  { value: 7 * day, label: "7 days", description: "Every week" },
  { value: 30 * day, label: "30 days", description: "Every month" },
  { value: "custom", label: "Custom", description: "Set interval" },
];

const findPreset = (presets: SchedulePreset[], minutes: number | null) =>
  presets.find(({ value }) => value === (minutes ?? "manual"));

export function scheduleMinutesToPreset(
  presets: SchedulePreset[],
  minutes: number | null,
): PresetKey {
  return findPreset(presets, minutes)?.value ?? "custom";
}

/** Null for a manual task, and for a custom text that is no whole number above 0. */
export function presetToScheduleMinutes(preset: PresetKey, customText: string): number | null {
  const minutes = Number(preset === "custom" ? customText : preset);
  return Number.isSafeInteger(minutes) && minutes > 0 ? minutes : null;
}

/** For the page. */
export function scheduleMinutesLabel(minutes: number | null): string {
  return labelOf(taskSchedulePresets, minutes, { days: " days", hours: " hours" });
}

/** For the sidebar. */
export function scheduleLabel(minutes: number | null): string {
  return labelOf(sidebarSchedulePresets, minutes, { days: "d", hours: "h" });
}

function labelOf(
  presets: SchedulePreset[],
  minutes: number | null,
  units: { days: string; hours: string },
): string {
  const preset = findPreset(presets, minutes);
  if (preset || minutes === null) return preset?.label ?? "Manual";
  if (minutes % day === 0) return `Every ${minutes / day}${units.days}`;
  return minutes % hour === 0 ? `Every ${minutes / hour}${units.hours}` : `Every ${minutes} min`;
}

export function lastRunLabel(lastRunAt: Date | null, now: number): string {
  if (!lastRunAt) return "Never run";
  const minutes = Math.floor((now - lastRunAt.getTime()) / 60_000);
  if (minutes < 1) return "Just now";
  if (minutes < hour) return `${minutes}m ago`;
  return minutes < day ? `${Math.floor(minutes / hour)}h ago` : `${Math.floor(minutes / day)}d ago`;
}
