/*
 * Checks which runtime source is reported, by reading the telemetry events that arrive at a test
 * page. `connectTelemetry` has to name that page before the first report.
 */
import { expect, test } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { reportRuntimeSource } from "./runtime-report.ts";
import { connectTelemetry } from "#bridge/host/telemetry.ts";

const page = new TestWindow();
connectTelemetry(() => [{ page: page as unknown as ShellWindow["page"] }]);

test("a Node.js of the user's own comes before the managed one, which must be installed", () => {
  const managed = { nodeRuntimePreference: "managed" } as const;
  reportRuntimeSource({ ...managed, customNodePath: "/opt/node/bin" }, "24.1.0");
  reportRuntimeSource(managed, "24.1.0");
  // Managed is preferred but not installed, so "system" is expected, the same as for an explicit
  // choice of the system's Node.js.
  reportRuntimeSource(managed, null);
  reportRuntimeSource({ nodeRuntimePreference: "system" }, "24.1.0");
  const events = page.received("telemetry:event") as { properties: { runtime_source: string } }[];
  const sources = events.map(({ properties }) => properties.runtime_source);
  expect(sources).toEqual(["custom", "managed", "system", "system"]);
});
