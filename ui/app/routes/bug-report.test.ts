/*
 * Builds report addresses from made-up system data and reads the body back through `URL`, so that
 * the encoding is checked together with the text.
 */
import { expect, test } from "vitest";
import { errorReportUrl } from "./bug-report.ts";

/**
 * The logs have 5,000 + 2 + 3,499 = 8,501 code units. The last 3,500 are the second half of the
 * smiley and every "z".
 */
const info = {
  nodeVersion: "v24.4.1",
  pnpmVersion: null,
  nodePath: null,
  telemetryId: "",
  telemetryConsent: "unset",
  telemetryUrl: "",
  velkrinStudioVersion: "0.1.0",
  platform: "linux",
  architecture: "x64",
  // The cut goes through the smiley, and half a character can't be part of an address.
  logs: `${"a".repeat(5000)}😀${"z".repeat(3499)}`,
  updaterLogs: null,
  selectedLanguageModel: "",
};

test("the issue form holds what the system knows, within its limits", () => {
  // The "&" would end the body parameter if it were not encoded, and the stack is five times as
  // long as the limit.
  const error = { name: "TypeError", message: "a & b", stack: "s".repeat(5000) };
  const url = errorReportUrl("https://issues.example/new", error, info);
  expect(url).toContain(
    "/new?title=%5Bbug%5D%20Error%20in%20Morvint%20Studio%20application&labels=bug,filed-from-app,client-error&body=",
  );
  const body = new URL(url).searchParams.get("body");
  expect(body).toContain(
    `- Error Message: a & b\n\`\`\`\n${"s".repeat(1000)}\n\`\`\`\n\n## System`,
  );
  expect(body).toContain("- Node Version: v24.4.1\n- PNPM Version: Not available\n");
  // The half character has become U+FFFD, and no "a" is left before it.
  expect(body).toMatch(/## Logs\n```\n\ufffdz{3499}\n```$/);
});

test("a report without an error or logs says so", () => {
  const url = errorReportUrl("https://issues.example/new", undefined, { ...info, logs: "" });
  const body = new URL(url).searchParams.get("body");
  expect(body).toContain("- Error Name: Unknown\n- Error Message: Unknown\n\n## System");
  expect(body).toContain("No logs available");
});
