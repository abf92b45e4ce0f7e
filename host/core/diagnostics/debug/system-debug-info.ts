/*
 * Builds a compact report about the installation, without reference to a chat. The toolchain
 * versions, the recent trouble lines and the updater logs are read side by side and then merged
 * with the settings, the platform and the version from `sources`.
 */
import type { SystemDebugInfo } from "#bridge/contracts/system.ts";
import { readSettings } from "../../settings/index.ts";
import { readTroubleTail } from "./log-tail.ts";
import type { DebugSources } from "./sources.ts";
import { readToolchain } from "./toolchain.ts";
import { readUpdaterLogs } from "./updater-logs.ts";

const recentLines = 20;

/** A short description of this installation, for bug reports. */
export async function getSystemDebugInfo(
  sources: Pick<DebugSources, "pnpmEnv" | "version" | "telemetryUrl">,
): Promise<SystemDebugInfo> {
  const { telemetryUserId, telemetryConsent, selectedModel } = readSettings();
  const { provider, name, customModelId } = selectedModel;
  const [toolchain, logs, updaterLogs] = await Promise.all([
    readToolchain(sources.pnpmEnv()),
    readTroubleTail(recentLines),
    readUpdaterLogs(),
  ]);
  // `||` rather than `??` makes an empty id or consent read "unknown" as well.
  return {
    ...toolchain,
    telemetryId: telemetryUserId || "unknown",
    telemetryConsent: telemetryConsent || "unknown",
    telemetryUrl: sources.telemetryUrl,
    velkrinStudioVersion: sources.version,
    platform: process.platform,
    architecture: process.arch,
    logs,
    updaterLogs,
    selectedLanguageModel: `${provider}:${name} | customId: ${customModelId}`,
  };
}
