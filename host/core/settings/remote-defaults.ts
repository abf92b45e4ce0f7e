import { z } from "zod";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "../service-addresses.ts";
import { readSettings } from "./store.ts";

const log = createLogger("remote_desktop_config");

const remoteDesktopConfigSchema = z.object({
  version: z.string().optional(),
  /** Until when the record may be used again without asking. */
  expiresAt: z.iso.datetime({ offset: true }).optional(),
  defaults: z.object({ blockUnsafeNpmPackages: z.boolean().optional() }).optional(),
});
export type RemoteDesktopConfig = z.output<typeof remoteDesktopConfigSchema>;

const requestTimeLimitMs = 5_000;
const cacheAfterSuccessMs = 5 * 60_000;
const cacheAfterFailureMs = 30_000;

export interface RemoteDefaultsOptions {
  /** Returns null when there is no such service: then nothing is asked. */
  address?(): string | null;
  now?(): number;
}

/** The maker's defaults for settings that the user never set, fetched when first needed. */
export class RemoteDefaults {
  readonly #address: () => string | null;
  readonly #now: () => number;
  #cache: { config: RemoteDesktopConfig | null; expiresAt: number } | null = null;
  #inFlight: Promise<RemoteDesktopConfig | null> | null = null;

  constructor({ address = configAddress, now = Date.now }: RemoteDefaultsOptions = {}) {
    this.#address = address;
    this.#now = now;
  }

  /** Null after a failure; never throws. Callers at the same time share one request. */
  async fetch(): Promise<RemoteDesktopConfig | null> {
    if (this.#cache && this.#cache.expiresAt > this.#now()) return this.#cache.config;
    const address = this.#address();
    if (address === null) return null;
    this.#inFlight ??= this.#load(address).finally(() => {
      this.#inFlight = null;
    });
    return this.#inFlight;
  }

  async #load(address: string): Promise<RemoteDesktopConfig | null> {
    try {
      const config = await requestConfig(address);
      const expiresAt = config.expiresAt
        ? Date.parse(config.expiresAt)
        : this.#now() + cacheAfterSuccessMs;
      this.#cache = { config, expiresAt };
      return config;
    } catch (error) {
      log.warn("Failed to fetch remote desktop config", error);
      this.#cache = { config: null, expiresAt: this.#now() + cacheAfterFailureMs };
      return null;
    }
  }

  /**
   * Fills in what the user never set; without a remote default, unsafe packages are refused. Reads
   * the settings after the request, which may take seconds in which they change.
   */
  async applyTo(read: () => UserSettings): Promise<UserSettings> {
    const isChosen = read().blockUnsafeNpmPackages !== undefined;
    const config = isChosen ? null : await this.fetch();
    const settings = read();
    const fallback = config?.defaults?.blockUnsafeNpmPackages ?? true;
    return {
      ...settings,
      blockUnsafeNpmPackages: settings.blockUnsafeNpmPackages ?? fallback,
    };
  }
}

function configAddress(): string | null {
  const api = serviceAddress("api");
  return process.env.VELKRIN_STUDIO_DESKTOP_CONFIG_URL || (api && `${api}/v1/desktop-config`);
}

async function requestConfig(address: string): Promise<RemoteDesktopConfig> {
  const response = await fetch(address, { signal: AbortSignal.timeout(requestTimeLimitMs) });
  if (!response.ok) {
    throw new Error(`Desktop config request failed with status ${response.status}`);
  }
  return remoteDesktopConfigSchema.parse(await response.json());
}

const remoteDefaults = new RemoteDefaults();

/** The settings as they take effect; what the maker's service adds is never written to the file. */
export const readSettingsWithRemoteDefaults = (): Promise<UserSettings> =>
  remoteDefaults.applyTo(readSettings);
