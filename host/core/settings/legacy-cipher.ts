import { createDecipheriv, pbkdf2Sync } from "node:crypto";

// The published "v10" scheme of Chromium's OSCrypt on macOS.
const prefix = Buffer.from("v10");
const salt = "saltysalt";
const iv = Buffer.alloc(16, " ");

/** The bytes to decrypt when the stored Base64 text follows the scheme. */
export function legacyCiphertext(stored: string): Buffer | null {
  const bytes = Buffer.from(stored, "base64");
  return bytes.subarray(0, prefix.length).equals(prefix) ? bytes.subarray(prefix.length) : null;
}

/** The text that the password of a Keychain entry gives, or null when it gives none. */
export function decryptLegacy(ciphertext: Buffer, password: string): string | null {
  const key = pbkdf2Sync(password, salt, 1003, 16, "sha1");
  try {
    const decipher = createDecipheriv("aes-128-cbc", key, iv);
    const bytes = Buffer.concat([decipher.update(ciphertext), decipher.final()]);
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    return hasControlCharacters(text) ? null : text;
  } catch {
    return null;
  }
}

/** A wrong key that happens to give a valid padding leaves such characters. */
function hasControlCharacters(text: string): boolean {
  // oxlint-disable-next-line no-control-regex -- these are what is looked for
  return /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(text);
}
