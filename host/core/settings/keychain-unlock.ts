import { createLogger } from "#host/base/logging.ts";
import { legacyKeychain } from "./secrets.ts";
import { readSettingsFile } from "./settings-file.ts";
import { getSettingsPath, tryWriteSettings } from "./store.ts";

const log = createLogger("legacy_keychain");

export const needsKeychainUnlock = (): boolean => legacyKeychain().needsUnlock();
const requestKeychainUnlock = (): boolean => legacyKeychain().requestUnlock();

let hasPrompted = false;

/** The first call of a run offers to unlock the keychain, once the event at hand is done with. */
export function promptKeychainUnlockOnce(): void {
  if (hasPrompted) return;
  hasPrompted = true;
  setImmediate(() => {
    if (needsKeychainUnlock() && requestKeychainUnlock()) rewriteSettingsAfterKeychainUnlock();
  });
}

/** Stores what the unlocked keychain gives back under the current key; returns how many secrets. */
function rewriteSettingsAfterKeychainUnlock(): number {
  const keychain = legacyKeychain();
  const before = keychain.recovered;
  const settings = readCurrentFile();
  const recovered = keychain.recovered - before;
  if (recovered > 0 && !settings) {
    log.warn(
      `${recovered} recovered secret(s) were not rewritten, because the settings file did not read safely.`,
    );
    return 0;
  }
  if (recovered === 0 || !settings) {
    log.info("Recovered 0 secret(s) after Keychain unlock.");
    return 0;
  }
  if (!tryWriteSettings(settings, "rewriting settings after a Keychain unlock")) return 0;
  log.info(`Recovered ${recovered} secret(s) after Keychain unlock.`);
  return recovered;
}

function readCurrentFile() {
  try {
    return readSettingsFile(getSettingsPath()).settings;
  } catch {
    return null;
  }
}
