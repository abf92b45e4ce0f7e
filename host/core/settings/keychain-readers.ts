/*
 * Reads generic passwords from the macOS Keychain, either through the `security` command or
 * through a native addon. `readPassword` in the shared base class checks the platform and the
 * cache before it calls the reader's own `readPasswordUncached`, where a failed lookup ends as
 * null. That null is cached too, so a password missed while the keychain was locked stays missing
 * until its entry leaves `passwordCache`. Neither `keychainPath` nor `allowUI` is part of the
 * cache key, so a change to them does not affect identities already looked up.
 */
import { execFileSync } from "node:child_process";
import { createRequire } from "node:module";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("legacy_keychain");

export interface KeychainIdentity {
  service: string;
  account: string;
}

/** The optional native addon; it asks the Keychain within this process. */
export interface KeychainAddon {
  readGenericPassword(
    service: string,
    account: string,
    keychainPath: string | undefined,
    allowUI: boolean,
  ): { status: number; password: string | null };
  isDefaultKeychainLocked(): boolean;
  /** Shows the system's unlock prompt and returns a status code. */
  unlockDefaultKeychain(): number;
}

/** Runs a program and returns its output; throws when it fails. */
export type ProgramRunner = (program: string, args: string[]) => string;

/**
 * When this runs out, `execFileSync` ends the command and throws, which the reader turns into
 * null.
 */
const lookupTimeLimitMs = 30_000;
const interactionNotAllowed = -25308;
export const authorisationFailed = -25293;

/** What both readers share: each identity is looked up once, also when it has no password. */
abstract class KeychainReader {
  /** A keychain file; absent means the default keychain. */
  keychainPath?: string;
  readonly passwordCache = new Map<string, string | null>();
  readonly #platform: NodeJS.Platform;

  constructor(platform: NodeJS.Platform) {
    this.#platform = platform;
  }

  readPassword(service: string, account: string): string | null {
    if (this.#platform !== "darwin") return null;
    // The NUL keeps the two parts apart: joined directly, "ab" with "c" and "a" with "bc" would
    // share an entry.
    const key = `${service}\0${account}`;
    const cached = this.passwordCache.get(key);
    // `undefined` means not asked yet; a cached null is an answer and is returned without another
    // lookup.
    if (cached !== undefined) return cached;
    const password = this.readPasswordUncached(service, account);
    this.passwordCache.set(key, password);
    return password;
  }

  abstract readPasswordUncached(service: string, account: string): string | null;
}

/** Asks the system's `security` command. */
export class KeychainCliReader extends KeychainReader {
  readonly #run: ProgramRunner;

  constructor(options: { platform?: NodeJS.Platform; run?: ProgramRunner } = {}) {
    super(options.platform ?? process.platform);
    this.#run = options.run ?? runProgram;
  }

  override readPasswordUncached(service: string, account: string): string | null {
    const keychain = this.keychainPath === undefined ? [] : [this.keychainPath];
    // `-w` makes the command print the password alone. The keychain file, if there is one, has to
    // come last.
    const args = ["find-generic-password", "-s", service, "-a", account, "-w", ...keychain];
    try {
      // Takes off just the one line break that the command adds; other white space may belong to
      // the password.
      return this.#run("security", args).replace(/\r?\n$/, "");
    } catch {
      // Not found, refused and timed out all look the same here, unlike in the addon's reader.
      return null;
    }
  }
}

function runProgram(program: string, args: string[]): string {
  // Blocks this process until the command ends. Its error output is dropped.
  return execFileSync(program, args, {
    encoding: "utf8",
    timeout: lookupTimeLimitMs,
    stdio: ["ignore", "pipe", "ignore"],
  });
}

/** Asks the native addon, which also tells when a keychain has to be unlocked first. */
export class KeychainAddonReader extends KeychainReader {
  /**
   * Passed on with each lookup. While it is false, a lookup that would need the user is reported
   * through `onLocked`.
   */
  allowUI = false;
  readonly #addon: KeychainAddon | null;
  readonly #onLocked: (identity: KeychainIdentity) => void;

  constructor(options: {
    addon: KeychainAddon | null;
    platform?: NodeJS.Platform;
    onLocked?(identity: KeychainIdentity): void;
  }) {
    super(options.platform ?? process.platform);
    this.#addon = options.addon;
    this.#onLocked = (identity) => options.onLocked?.(identity);
  }

  override readPasswordUncached(service: string, account: string): string | null {
    const { status, password } = this.#lookUp(service, account);
    // With `allowUI` on, the same two codes are plain failures and report nothing.
    if (!this.allowUI && (status === interactionNotAllowed || status === authorisationFailed)) {
      this.#onLocked({ service, account });
    }
    return status === 0 && typeof password === "string" ? password : null;
  }

  #lookUp(service: string, account: string): { status: number; password: unknown } {
    // -1 is neither success nor one of the two codes that call `onLocked`, so a missing or
    // throwing addon simply yields no password.
    const nothing = { status: -1, password: null };
    if (!this.#addon) return nothing;
    try {
      const answer: unknown = this.#addon.readGenericPassword(
        service,
        account,
        this.keychainPath,
        this.allowUI,
      );
      return isLookupAnswer(answer) ? answer : nothing;
    } catch (error) {
      log.debug("In-process Keychain reader failed", error);
      return nothing;
    }
  }
}

/**
 * Checks the answer at run time, as the addon's type is only asserted. `password` may be anything
 * here; the caller tests that it is a string.
 */
function isLookupAnswer(value: unknown): value is { status: number; password: unknown } {
  return (
    typeof value === "object" &&
    value !== null &&
    "password" in value &&
    "status" in value &&
    typeof value.status === "number"
  );
}

/** Null when the addon is not installed. */
export function loadKeychainAddon(): KeychainAddon | null {
  try {
    // An ES module has no `require` of its own, so one is made for this place. It throws when the
    // addon is absent or can't be loaded.
    return createRequire(import.meta.url)("velkrin-studio-keychain-reader") as KeychainAddon;
  } catch (error) {
    log.debug("Failed to load in-process Keychain reader addon", error);
    return null;
  }
}
