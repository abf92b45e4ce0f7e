/*
 * Answers the windows' requests about settings from the stored record and from the services passed
 * in. Reading and changing settings both answer with secrets masked, and an update passes through
 * `unmaskSecrets` before it is written, so that a mask sent back does not replace the secret
 * behind it. `revealProviderSetting` returns the stored entry of one provider without masking it.
 */
import { settingsContracts, type TessorinBridgeStatus } from "#bridge/contracts/settings.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { CheckedInput } from "#bridge/shared/contract.ts";
import {
  maskSecrets,
  readSettings,
  readSettingsWithRemoteDefaults,
  unmaskSecrets,
  writeSettings,
} from "../settings/index.ts";
import { detectInstalledBrowsers } from "./installed-browsers.ts";

/** What other subsystems do for these requests. */
export interface UserSettingsServices {
  /** Throws when the key does not pass. */
  validateProviderApiKey(
    input: Required<CheckedInput<typeof settingsContracts.validateProviderApiKey>>,
  ): Promise<unknown>;
  tessorinBridge: {
    status(): TessorinBridgeStatus;
    /** Starts or stops the bridge; logs its failures. */
    sync(enabled: boolean): Promise<void>;
  };
}

export function registerUserSettingsHandlers(services: UserSettingsServices): void {
  const { validateProviderApiKey, tessorinBridge } = services;

  // A provider without an entry gives an empty object, so a lookup of its key ends in `undefined`
  // and doesn't throw.
  const providerSetting = (id: string) => readSettings().providerSettings[id] ?? {};

  registerContractHandler(settingsContracts.getUserSettings, async () =>
    maskSecrets(await readSettingsWithRemoteDefaults()),
  );
  registerContractHandler(settingsContracts.revealProviderSetting, (_event, { providerId }) =>
    providerSetting(providerId),
  );

  registerContractHandler(settingsContracts.setUserSettings, async (_event, update) => {
    writeSettings(unmaskSecrets(update));
    // Looks for the key and not its value, so an update that clears the setting with `undefined`
    // syncs too. The value is read after the write, and anything but `false` means on.
    if ("enableBrowserTessorinBridge" in update) {
      await tessorinBridge.sync(readSettings().enableBrowserTessorinBridge !== false);
    }
    // Last: the window shows them in place of what it has.
    return maskSecrets(await readSettingsWithRemoteDefaults());
  });

  registerContractHandler(settingsContracts.getInstalledBrowsers, () => detectInstalledBrowsers());

  registerContractHandler(settingsContracts.validateProviderApiKey, async (_event, input) => {
    // A key in the request wins, then the stored one; with neither, the service gets an empty
    // string.
    const { provider, apiKey = providerSetting(provider).apiKey?.value ?? "" } = input;
    await validateProviderApiKey({ provider, apiKey });
    return { ok: true as const };
  });
  registerContractHandler(settingsContracts.getTessorinBridgeStatus, () => tessorinBridge.status());
}
