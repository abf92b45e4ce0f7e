/*
 * Turns debug information and settings into the Markdown sections of a report, as plain strings
 * without side effects. Logs are shortened on the way, since the text ends up in the address of an
 * issue form. Ordinary logs keep just their newest characters, while updater logs go through a cut
 * that favours the error of this session.
 */
import { codeBlock } from "#bridge/shared/code-block.ts";
import type { SystemDebugInfo } from "#bridge/contracts/system.ts";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";

const mostLogCharacters = 3500;

export function formatSystemInformation(info: SystemDebugInfo): string {
  // Uses || so that an empty string reads "n/a" as well as null; the settings below use ?? so that
  // false is still printed.
  const orNone = (text: string | null) => text || "n/a";
  return [
    "## System Information",
    `- Morvint Studio Version: ${info.velkrinStudioVersion}`,
    `- Platform: ${info.platform}`,
    `- Architecture: ${info.architecture}`,
    `- Node Version: ${orNone(info.nodeVersion)}`,
    `- PNPM Version: ${orNone(info.pnpmVersion)}`,
    `- Node Path: ${orNone(info.nodePath)}`,
    `- Telemetry ID: ${orNone(info.telemetryId)}`,
    `- Model: ${orNone(info.selectedLanguageModel)}`,
  ].join("\n");
}

/** `model` is the one that the user works with; without it the selected one is named. */
export function formatSettingsSummary(
  settings: UserSettings | null,
  model: ResolvedModelSelection | null,
): string {
  if (!settings) return "Settings not available";
  const { provider, name } = model ?? settings.selectedModel;
  return [
    `- Selected Model: ${provider}:${name}`,
    `- Chat Mode: ${settings.selectedChatMode ?? "default"}`,
    `- Auto Approve Changes: ${settings.autoApproveChanges ?? "n/a"}`,
    `- Effort Level: ${model?.effortLevel ?? "medium"}`,
    `- Runtime Mode: ${settings.runtimeMode2 ?? "n/a"}`,
    `- Release Channel: ${settings.releaseChannel}`,
  ].join("\n");
}

export function formatReportLogs({ logs, updaterLogs }: SystemDebugInfo): string {
  const block = (title: string, text: string) => `## ${title}\n${codeBlock("", text)}`;
  const recent = block("Logs", logs.slice(-mostLogCharacters) || "No logs available");
  if (!updaterLogs) return recent;
  return `${recent}\n\n${block("Auto-Updater Logs", truncateReportSection(updaterLogs))}`;
}

const updaterLogBudget = 1200;
const updaterErrorMarker = "Last updater error (this session):";
/** The logs of the installer follow the error, each after an empty line. */
const updaterSectionEndPattern =
  /\n\n(?=Squirrel[^\n]*\.log \(tail\):|Error reading Squirrel logs:)/;
const truncationLine = "[...truncated...]\n";

/** Cuts logs to the budget. The error of this session comes last, and is the last to be cut. */
export function truncateReportSection(text: string, budget = updaterLogBudget): string {
  if (text.length <= budget) return text;
  const start = text.indexOf(updaterErrorMarker);
  // Without an error to protect, the newest characters win.
  if (start === -1) return text.slice(-budget);

  const afterMarker = start + updaterErrorMarker.length;
  // The search starts behind the marker, so its result is relative to that point. The pattern
  // matches only the empty line and looks ahead at the heading, which therefore stays with the
  // rest.
  const length = text.slice(afterMarker).search(updaterSectionEndPattern);
  const end = length === -1 ? text.length : afterMarker + length;
  const section = text.slice(start, end);
  const rest = (text.slice(0, start) + text.slice(end + "\n\n".length)).trim();
  // With the budget of 1200 and a section of 300 characters, 1200 - 18 - 2 - 300 leaves 880 for
  // the end of the other logs.
  const room = budget - truncationLine.length - "\n\n".length - section.length;
  // A room of 0 has to stop here, because slice(-0) would return the whole rest. The section is
  // cut at its end, so the marker and the start of the error survive.
  if (rest === "" || room <= 0) return section.slice(0, budget);
  return `${truncationLine}${rest.slice(-room)}\n\n${section}`;
}
