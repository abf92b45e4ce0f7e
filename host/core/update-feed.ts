import type { ReleaseChannel } from "#bridge/shared/settings/choices.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { recordUpdaterError } from "./diagnostics/debug/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "./service-addresses.ts";

const logger = createLogger("main");

export interface UpdateFeedConfig {
  updateInterval: "60 minutes";
  /** Null when the build names no service: then nothing is asked. */
  updateSource: { host: string; repository: string } | null;
  channel: ReleaseChannel;
}

/** Both channels have the same feed; the channel only reaches the log. */
export function updateFeedConfig(
  releaseChannel: string,
  env: NodeJS.ProcessEnv = process.env,
): UpdateFeedConfig {
  const host = serviceAddress("updates", env);
  const repository = env.MORVINT_UPDATES_REPOSITORY?.trim();
  return {
    updateInterval: "60 minutes",
    updateSource: host && repository ? { host, repository } : null,
    channel: releaseChannel === "beta" ? "beta" : "stable",
  };
}

/** Looks for a newer version now and at each interval, until it is stopped. */
export interface UpdateClient {
  start(options: Omit<UpdateFeedConfig, "channel"> & { onError(error: unknown): void }): void;
  stop(): void;
}

/** Follows the feed if the user wants updates; the answer ends it. */
export function startUpdateFeed(
  { enableAutoUpdate, releaseChannel }: Pick<UserSettings, "enableAutoUpdate" | "releaseChannel">,
  client: UpdateClient,
): () => void {
  logger.info("Auto-update enabled=", enableAutoUpdate);
  if (!enableAutoUpdate) return () => {};
  const { channel, ...source } = updateFeedConfig(releaseChannel);
  logger.info("Auto-update release channel=", channel);
  client.start({
    ...source,
    onError(error) {
      logger.error("Auto-updater error:", error);
      recordUpdaterError(error);
    },
  });
  return () => client.stop();
}
