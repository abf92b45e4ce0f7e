/*
 * Checks that secrets survive from one store to the next, whichever key protects them, and that a
 * lost, locked or damaged key is reported without being replaced unnoticed. Opening a second store
 * on the same folder plays the part of a later run, because each store remembers the keys it has
 * asked for. A fake keyring or null keeps the tests off the system's keyring; one test uses a real
 * keyring service in a session of its own.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Keyring, openSecretStore } from "./secrets.ts";

let userData: string;
beforeEach(() => (userData = mkdtempSync(join(tmpdir(), "secrets-"))));
afterEach(() => rmSync(userData, { recursive: true, force: true }));

/**
 * While locked, reading throws instead of returning null. Null would mean "no key yet" and make
 * the store write a new one.
 */
class FakeKeyring implements Keyring {
  key: Buffer | null = null;
  locked = false;
  read() {
    if (this.locked) throw new Error("The unlock prompt was dismissed");
    return this.key;
  }
  write(key: Buffer) {
    if (this.locked) throw new Error("The unlock prompt was dismissed");
    this.key = key;
  }
}

test("a later run reads secrets back, with and without a keyring", () => {
  // The fake keyring starts empty, so the first round also covers creating its key; the null round
  // creates the key file checked below.
  for (const keyring of [new FakeKeyring(), null]) {
    const secret = openSecretStore(userData, keyring).encrypt("tökén");
    expect(secret.includes("tökén")).toBe(false);
    expect(openSecretStore(userData, keyring).decrypt(secret)).toBe("tökén");
  }
  if (process.platform !== "win32")
    expect(statSync(join(userData, "secret.key")).mode & 0o777).toBe(0o600);
});

test("a locked keyring keeps its key, and every secret can be read once it is open again", () => {
  const keyring = new FakeKeyring();
  const before = openSecretStore(userData, keyring).encrypt("before");
  keyring.locked = true;
  // A new store is needed, since the first one already holds the key and would not notice the
  // lock.
  const whileLocked = openSecretStore(userData, keyring);
  // The keyring is asked at the first use, so there is nothing to report yet.
  expect(whileLocked.problem()).toBeNull();
  expect(() => whileLocked.decrypt(before)).toThrow("locked or missing");
  expect(whileLocked.problem()).toContain("was not opened");
  // Falls back to the key file, and the first byte of the value records that.
  const during = whileLocked.encrypt("during");
  keyring.locked = false;
  const after = openSecretStore(userData, keyring);
  // One store opens both values, picking the keyring's key or the file's by that first byte.
  expect([before, during].map((secret) => after.decrypt(secret))).toEqual(["before", "during"]);
});

test("refuses changed and foreign values", () => {
  const store = openSecretStore(userData, null);
  const changed = store.encrypt("token");
  // The encrypted text comes last, so this flips one bit of it and the authentication tag no
  // longer matches.
  changed[changed.length - 1]! ^= 1;
  // The plain text and the empty buffer lack a valid first byte; [2, 1] has one, but is too short
  // for the tag.
  for (const bytes of [changed, Buffer.from("plain text"), Buffer.alloc(0), Buffer.from([2, 1])])
    expect(() => store.decrypt(bytes)).toThrow();
});

test("cannot encrypt where no key can be kept", () => {
  // On Linux and macOS /dev/null is no folder, so reading a key file below it fails and the store
  // is left without a key.
  const store = openSecretStore("/dev/null/nowhere", null);
  expect(store.available()).toBe(false);
  expect(() => store.encrypt("token")).toThrow("no key");
});

const hasKeyringService = ["dbus-run-session", "gnome-keyring-daemon"].every((program) =>
  existsSync(`/usr/bin/${program}`),
);

test.runIf(hasKeyringService)("keeps its key in the desktop's keyring", () => {
  const script = `
    import { openSecretStore } from ${JSON.stringify(import.meta.resolve("./secrets.ts"))};
    const secret = openSecretStore(${JSON.stringify(userData)}).encrypt("token");
    console.log(openSecretStore(${JSON.stringify(userData)}).decrypt(secret));`;
  // The daemon's own output goes to stderr, which leaves only the script's on stdout. $0 is the
  // Node program and $1 the script.
  const shell = `printf pw | gnome-keyring-daemon --unlock --components=secrets >&2
    exec "$0" --input-type=module --eval "$1"`;
  const output = execFileSync(
    "dbus-run-session",
    ["--", "sh", "-c", shell, process.execPath, script],
    {
      encoding: "utf8",
      env: { PATH: process.env.PATH, HOME: userData, VITEST: "true" },
      stdio: ["ignore", "pipe", "ignore"],
    },
  );
  expect(output).toBe("token\n");
  // The key file is made only when the keyring gives no key, so its absence proves that the
  // keyring was used.
  expect(existsSync(join(userData, "secret.key"))).toBe(false);
});

test("a damaged key file is set aside, not overwritten", () => {
  // These 7 bytes are not the 32 of a key, which is how damage is recognised.
  writeFileSync(join(userData, "secret.key"), "damaged");
  // Asking for the key is what moves the damaged file away and creates a new one.
  expect(openSecretStore(userData, null).available()).toBe(true);
  const aside = readdirSync(userData).filter((name) => name.startsWith("secret.key.damaged"));
  expect(aside.map((name) => readFileSync(join(userData, name), "utf8"))).toEqual(["damaged"]);
});
