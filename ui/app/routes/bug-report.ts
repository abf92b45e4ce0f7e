/*
 * Turns an error and the system's data into the address of an issue form whose title, labels and
 * body are filled in. The body is put together as Markdown sections, then made well-formed and
 * encoded as one query parameter.
 */
import type { SystemDebugInfo } from "#bridge/contracts/system.ts";
import { codeBlock } from "#bridge/shared/code-block.ts";

/**
 * Counted in UTF-16 code units from the start of the stack, where the message and the innermost
 * calls stand.
 */
const longestStack = 1000;
/**
 * Counted from the end of the logs, so the latest lines are the ones that stay.
 */
const longestLogs = 3500;

/**
 * It is `undefined` when what was thrown is no `Error`; name and message then read "Unknown".
 */
type ReportedError = Pick<Error, "name" | "message" | "stack"> | undefined;

/** The address of the issue form, filled in as far as the system can. */
export function errorReportUrl(
  newIssueUrl: string,
  error: ReportedError,
  info: SystemDebugInfo,
): string {
  const title = encodeURIComponent("[bug] Error in Morvint Studio application");
  // A cut by code units can split a character, and `encodeURIComponent` throws on half of one.
  // `toWellFormed` puts U+FFFD there first.
  const body = encodeURIComponent(errorReportBody(error, info).toWellFormed());
  return `${newIssueUrl}?title=${title}&labels=bug,filed-from-app,client-error&body=${body}`;
}

function errorReportBody(error: ReportedError, info: SystemDebugInfo): string {
  // Covers an empty text as well as `null`.
  const orNone = (text: string | null) => text || "Not available";
  return [
    "## Bug Description\n<!-- Please describe the issue you're experiencing -->",
    "## Steps to Reproduce\n<!-- Please list the steps to reproduce the issue -->",
    "## Expected Behavior\n<!-- What did you expect to happen? -->",
    "## Actual Behavior\n<!-- What actually happened? -->",
    [
      "## Error Details",
      `- Error Name: ${error?.name || "Unknown"}`,
      `- Error Message: ${error?.message || "Unknown"}`,
      ...(error?.stack ? [codeBlock("", error.stack.slice(0, longestStack))] : []),
    ].join("\n"),
    [
      "## System Information",
      `- Morvint Studio Version: ${info.velkrinStudioVersion}`,
      `- Platform: ${info.platform}`,
      `- Architecture: ${info.architecture}`,
      `- Node Version: ${orNone(info.nodeVersion)}`,
      `- PNPM Version: ${orNone(info.pnpmVersion)}`,
      `- Node Path: ${orNone(info.nodePath)}`,
      `- Telemetry ID: ${orNone(info.telemetryId)}`,
    ].join("\n"),
    `## Logs\n${codeBlock("", info.logs.slice(-longestLogs) || "No logs available")}`,
  ].join("\n\n");
}
