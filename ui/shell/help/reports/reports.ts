/*
 * Builds the title, labels and body of an issue from facts gathered beforehand, and does no input
 * or output itself. Both kinds of report end in the same block of system information, settings and
 * logs; they differ in the prompts that come before it. HTML comments in the body guide the writer
 * and stay out of sight once the Markdown is rendered.
 */
import type { SystemDebugInfo } from "#bridge/contracts/system.ts";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import {
  formatReportLogs,
  formatSettingsSummary,
  formatSystemInformation,
} from "./report-sections.ts";

/** What a report tells of the installation. */
export interface ReportFacts {
  info: SystemDebugInfo;
  /**
   * Null gives the line "Settings not available"; the rest of the report is still written.
   */
  settings: UserSettings | null;
  model: ResolvedModelSelection | null;
}

/** The fields of the issue form. */
export interface Issue {
  title: string;
  labels: string[];
  body: string;
}

const languageNote = "<!-- Please fill in all fields in English -->";

export const bugReport = (facts: ReportFacts): Issue => ({
  title: "[bug] <WRITE TITLE HERE>",
  labels: ["bug"],
  body: `${languageNote}

## Bug Description (required)
<!-- Please describe the issue you're experiencing and how to reproduce it -->

## Screenshot (recommended)
<!-- Screenshot of the bug -->

${formatFacts(facts)}`,
});

/** Without facts it names the session alone, which its review cannot do without. */
export function sessionReport(sessionId: string, facts: ReportFacts | null): Issue {
  const session = `Session ID: ${sessionId}\nSession Schema: v2.0`;
  return {
    title: "[session report] <add title>",
    labels: ["support"],
    body: facts
      ? `${languageNote}

${session}

## Issue Description (required)
<!-- Please describe the issue you're experiencing -->

## Expected Behavior (required)
<!-- What did you expect to happen? -->

## Actual Behavior (required)
<!-- What actually happened? -->

${formatFacts(facts)}`
      : session,
  };
}

/**
 * Takes `info` apart twice, for the system section at the top and for the logs at the end. As a
 * const it is ready only after the module has loaded, so the builders above may not be called
 * during loading.
 */
const formatFacts = ({ info, settings, model }: ReportFacts) =>
  `${formatSystemInformation(info)}

## Settings
${formatSettingsSummary(settings, model)}

${formatReportLogs(info)}
`;
