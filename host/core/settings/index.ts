/** The user's settings on disk: the only place where the host reads or changes them. */
export { markErrorToastReady, queueErrorToast } from "./error-toasts.ts";
export { getFirstSessionFlag, setFirstSessionFlag } from "./first-session.ts";
export { maskKey, maskSecrets, unmaskSecrets } from "./masked-secrets.ts";
export { promptKeychainUnlockOnce } from "./keychain-unlock.ts";
export { readSettingsWithRemoteDefaults } from "./remote-defaults.ts";
export {
  decryptSecret,
  encryptSecret,
  isSecretEncryptionAvailable,
  setSecretStore,
} from "./secrets.ts";
export { readStoredRecord } from "./settings-file.ts";
export {
  deleteSettingsFiles,
  getSettingsPath,
  readSettings,
  tryWriteSettings,
  writeSettings,
} from "./store.ts";
