/*
 * Checks the report texts as whole strings where the layout matters and as fragments elsewhere.
 * The first tests go through the two report builders, the later ones call the section formatters
 * directly. Lengths in the fixtures are chosen so that each cut falls on a boundary between
 * different letters, which makes a shift by one character visible.
 */
import { expect, test } from "vitest";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { debugInfo } from "../test-support/test-records.ts";
import { formatSettingsSummary, truncateReportSection } from "./report-sections.ts";
import { bugReport, sessionReport } from "./reports.ts";

/**
 * The logs are 9000 + 3000 + 500 characters long, so the last 3500 hold exactly the "new" and "x"
 * parts and nothing of "old".
 */
const info = {
  ...debugInfo,
  logs: `${"old".repeat(3000)}${"new".repeat(1000)}${"x".repeat(500)}`,
};
/**
 * False, not unset: the report has to print "false" and must not fall back to "n/a".
 */
const settings = { ...defaultUserSettings("me"), autoApproveChanges: false };
/**
 * Differs from the selected auto:auto, which shows that the given model takes precedence in the
 * settings section.
 */
const model = { provider: "openai", name: "gpt-9", effortLevel: "high" };

test("a bug report leaves the story to the user and fills in the rest", () => {
  const { body, labels } = bugReport({ info, settings, model });
  expect(labels).toEqual(["bug"]);
  expect(body).toBe(`<!-- Please fill in all fields in English -->

## Bug Description (required)
<!-- Please describe the issue you're experiencing and how to reproduce it -->

## Screenshot (recommended)
<!-- Screenshot of the bug -->

## System Information
- Morvint Studio Version: 1.2.3
- Platform: linux
- Architecture: x64
- Node Version: v26.1.0
- PNPM Version: n/a
- Node Path: /usr/bin/node
- Telemetry ID: me
- Model: auto:auto | customId: undefined

## Settings
- Selected Model: openai:gpt-9
- Chat Mode: local-agent
- Auto Approve Changes: false
- Effort Level: high
- Runtime Mode: n/a
- Release Channel: stable

## Logs
\`\`\`
${"new".repeat(1000)}${"x".repeat(500)}
\`\`\`
`);
});

test("a session report names its session, even when nothing else is known", () => {
  const full = sessionReport("v2:abc", { info, settings: null, model: null }).body;
  expect(full).toContain("Session ID: v2:abc\nSession Schema: v2.0\n\n## Issue Description");
  expect(full).toContain("## Settings\nSettings not available\n");
  expect(sessionReport("v2:abc", null).body).toBe("Session ID: v2:abc\nSession Schema: v2.0");
});

test("the selected model stands in for one that is not known", () => {
  const summary = formatSettingsSummary(defaultUserSettings("me"), null);
  expect(summary).toContain("- Selected Model: auto:auto\n");
  expect(summary).toContain("- Auto Approve Changes: n/a\n- Effort Level: medium\n");
});

test("updater logs keep the error of this session before all else", () => {
  // Marker of 34 characters, a line break and 265 letters: a section of exactly 300.
  const error = `Last updater error (this session):\n${"e".repeat(265)}`;
  const tail = (name: string) => `\n\nSquirrel-${name}.log (tail):\n${name.repeat(3000)}`;
  const logs = `${error}${tail("a")}${tail("b")}`;
  // The 18 characters of the truncation line, 880 of the rest, 2 line breaks and the 300 of the
  // error fill the budget of 1200. The error moves from first to last place.
  expect(truncateReportSection(logs)).toBe(`[...truncated...]\n${"b".repeat(880)}\n\n${error}`);

  expect(truncateReportSection(error)).toBe(error);
  expect(truncateReportSection("x".repeat(5000))).toBe("x".repeat(1200));
  // At 1534 characters the error alone exceeds the budget, so the other logs are dropped and its
  // beginning is kept.
  const long = `Last updater error (this session):${"e".repeat(1500)}`;
  expect(truncateReportSection(`${long}${tail("a")}`)).toBe(long.slice(0, 1200));
});
