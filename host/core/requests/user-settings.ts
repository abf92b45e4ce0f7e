import { settingsContracts, type TessorinBridgeStatus } from "#bridge/contracts/settings.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { CheckedInput } from "#bridge/shared/contract.ts";
import { readSettingsWithRemoteDefaults, writeSettings } from "../settings/index.ts";
import { detectInstalledBrowsers } from "./installed-browsers.ts";

/** What other subsystems do for these requests. */
export interface UserSettingsServices {
  /** Throws when the key does not pass. */
  validateProviderApiKey(
    input: CheckedInput<typeof settingsContracts.validateProviderApiKey>,
  ): Promise<unknown>;
  tessorinBridge: {
    status(): TessorinBridgeStatus;
    /** Starts or stops the bridge; logs its failures. */
    sync(enabled: boolean): Promise<void>;
  };
}

export function registerUserSettingsHandlers(services: UserSettingsServices): void {
  const { validateProviderApiKey, tessorinBridge } = services;

  registerContractHandler(settingsContracts.getUserSettings, readSettingsWithRemoteDefaults);

  registerContractHandler(settingsContracts.setUserSettings, async (_event, update) => {
    writeSettings(update);
    const settings = await readSettingsWithRemoteDefaults();
    if ("enableBrowserTessorinBridge" in update) {
      await tessorinBridge.sync(settings.enableBrowserTessorinBridge !== false);
    }
    return settings;
  });

  registerContractHandler(settingsContracts.getInstalledBrowsers, () => detectInstalledBrowsers());

  registerContractHandler(settingsContracts.validateProviderApiKey, async (_event, input) => {
    await validateProviderApiKey(input);
    return { ok: true as const };
  });
  registerContractHandler(settingsContracts.getTessorinBridgeStatus, () => tessorinBridge.status());
}
