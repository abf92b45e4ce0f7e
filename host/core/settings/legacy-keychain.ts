import { createLogger } from "#host/base/logging.ts";
import {
  authorisationFailed,
  type KeychainAddon,
  KeychainAddonReader,
  KeychainCliReader,
  type KeychainIdentity,
  loadKeychainAddon,
  type ProgramRunner,
} from "./keychain-readers.ts";
import { decryptLegacy, legacyCiphertext } from "./legacy-cipher.ts";

const log = createLogger("legacy_keychain");

const identities: readonly KeychainIdentity[] = [
  { service: "velkrin-studio Safe Storage", account: "velkrin-studio Key" },
  { service: "Chromium Safe Storage", account: "Chromium Key" },
];

const userCancelled = -128;

export interface LegacyKeychainOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  loadAddon?(): KeychainAddon | null;
  run?: ProgramRunner;
}

/**
 * Recovers secrets that an earlier installation on macOS encrypted under another Keychain identity.
 * The state lives as long as the process: each stored text is tried once, and the user is asked at
 * most once to unlock the keychain.
 */
export class LegacyKeychain {
  readonly #platform: NodeJS.Platform;
  readonly #env: NodeJS.ProcessEnv;
  readonly #options: LegacyKeychainOptions;
  readonly #results = new Map<string, string | null>();
  readonly #locked = new Set<string>();
  #addon: KeychainAddon | null | undefined;
  #reader: KeychainAddonReader | KeychainCliReader | undefined;
  #promptShown = false;
  #recovered = 0;
  #failed = 0;

  constructor(options: LegacyKeychainOptions = {}) {
    this.#platform = options.platform ?? process.platform;
    this.#env = options.env ?? process.env;
    this.#options = options;
  }

  /** How many secrets were recovered so far. */
  get recovered(): number {
    return this.#recovered;
  }

  /** The plain text of a stored Base64 text, or null. */
  recover(stored: string): string | null {
    if (!this.#isEnabled()) return null;
    const ciphertext = legacyCiphertext(stored);
    if (!ciphertext) return null;
    const known = this.#results.get(stored);
    if (known !== undefined) return known;
    const text = this.#tryIdentities(ciphertext);
    this.#results.set(stored, text);
    if (text === null) this.#failed += 1;
    else this.#recovered += 1;
    return text;
  }

  #tryIdentities(ciphertext: Buffer): string | null {
    this.#reader ??= this.#createReader();
    const candidates: { service: string; text: string }[] = [];
    for (const { service, account } of identities) {
      const password = this.#reader.readPassword(service, account);
      const text = password === null ? null : decryptLegacy(ciphertext, password);
      if (text !== null) candidates.push({ service, text });
    }
    const [candidate] = candidates;
    if (candidate && candidates.length === 1) {
      log.info(`Recovered a secret with the Keychain identity "${candidate.service}".`);
      return candidate.text;
    }
    if (candidate) {
      log.warn(
        "Recovery was ambiguous: several Keychain identities gave plausible plain text, so the ciphertext stays as stored.",
      );
    } else log.info("Recovery failed for a stored ciphertext.");
    return null;
  }

  /** True when an unlocked keychain could give secrets that could not be recovered so far. */
  needsUnlock(): boolean {
    return this.#mayPrompt() && this.#locked.size > 0 && this.#failed > 0 && this.#isLocked();
  }

  /** Asks the user to unlock the keychain; true when recovery is worth another try. */
  requestUnlock(): boolean {
    if (this.#promptShown || !this.needsUnlock()) return false;
    this.#promptShown = true;
    log.info("Requesting Keychain unlock to recover saved connections.");
    const status = this.#unlock();
    if (status !== 0) {
      const outcome =
        status === userCancelled || status === authorisationFailed
          ? "was cancelled"
          : `failed with status ${status ?? "unknown"}`;
      log.info(`Keychain unlock ${outcome}; the legacy ciphertexts stay preserved.`);
      return false;
    }
    for (const [stored, text] of this.#results) if (text === null) this.#results.delete(stored);
    this.#locked.clear();
    this.#reader = this.#createAddonReader();
    log.info("Keychain unlock completed; trying the recovery again.");
    return true;
  }

  #isEnabled(): boolean {
    return (
      this.#platform === "darwin" && this.#env.VELKRIN_STUDIO_DISABLE_SAFE_STORAGE_RECOVERY !== "1"
    );
  }

  #mayPrompt(): boolean {
    return this.#isEnabled() && this.#env.VELKRIN_STUDIO_DISABLE_SAFE_STORAGE_UNLOCK_PROMPT !== "1";
  }

  #createReader(): KeychainAddonReader | KeychainCliReader {
    const wantsCli = this.#env.VELKRIN_STUDIO_SAFE_STORAGE_READER === "cli";
    return wantsCli || !this.#loadAddon()
      ? new KeychainCliReader({ platform: this.#platform, run: this.#options.run })
      : this.#createAddonReader();
  }

  #createAddonReader(): KeychainAddonReader {
    return new KeychainAddonReader({
      addon: this.#loadAddon(),
      platform: this.#platform,
      onLocked: ({ service, account }) => this.#locked.add(`${service}\0${account}`),
    });
  }

  #loadAddon(): KeychainAddon | null {
    if (this.#addon === undefined) {
      this.#addon = (this.#options.loadAddon ?? loadKeychainAddon)();
    }
    return this.#addon;
  }

  #isLocked(): boolean {
    try {
      return this.#loadAddon()?.isDefaultKeychainLocked() === true;
    } catch (error) {
      log.debug("Failed to check default Keychain lock state", error);
      return false;
    }
  }

  #unlock(): number | undefined {
    try {
      return this.#loadAddon()?.unlockDefaultKeychain();
    } catch (error) {
      log.debug("Failed to unlock default Keychain", error);
      return undefined;
    }
  }
}
