/*
 * Records which Node.js and package managers the user's apps will meet: the paths found go to the
 * log, and the kind of runtime goes out as a telemetry event.
 */
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { runDiagnostic } from "./diagnostics/debug/run-diagnostic.ts";
import { createLogger } from "#host/base/logging.ts";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";

const logger = createLogger("main");
const tools = ["node", "npm", "pnpm"] as const;

/** Notes which programs the user's apps will run with; explains many a problem report. */
export async function logStartupExecutablePaths(): Promise<void> {
  // The three searches run side by side; the pairs of name and path become one object for a single
  // log entry.
  const found = await Promise.all(tools.map(async (tool) => [tool, await findOnPath(tool)]));
  logger.info("Startup executable paths", Object.fromEntries(found));
}

async function findOnPath(tool: string): Promise<string | undefined> {
  const search = process.platform === "win32" ? "where.exe" : "which";
  // A failed search counts as empty output, so one missing tool gives `undefined` and does not
  // spoil the entry for the others.
  const output = await runDiagnostic(search, [tool]).catch(() => "");
  // `where.exe` can print several matches, one to a line; the first that isn't blank is taken.
  return output.split(/\r?\n/).find((line) => line.trim() !== "");
}

type RuntimeSettings = Pick<UserSettings, "customNodePath" | "nodeRuntimePreference">;

/** `managedVersion` is that of the Node.js which the system installed, or null. */
export function reportRuntimeSource(
  settings: RuntimeSettings,
  managedVersion: string | null,
): void {
  sendTelemetryEvent("runtime_source", {
    runtime_source: runtimeSource(settings, managedVersion),
    managed_node_installed: managedVersion !== null,
    managed_node_version: managedVersion ?? undefined,
  });
}

function runtimeSource(
  { customNodePath, nodeRuntimePreference }: RuntimeSettings,
  managedVersion: string | null,
): "custom" | "managed" | "system" {
  // A custom path wins over the preference, even over "managed"; an empty string counts as none.
  if (customNodePath) return "custom";
  return nodeRuntimePreference === "managed" && managedVersion !== null ? "managed" : "system";
}
