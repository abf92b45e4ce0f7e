// Against published vectors, so that the host and the test phone can't be wrong together.
import { createHmac, createPublicKey, randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { decryptE2eeEnvelope, encryptE2eeEnvelope } from "./envelope.ts";
import { deriveSessionKey, parsePrivateKeyString, parsePublicKeyString } from "./keys.ts";

const base64 = (hex: string) => Buffer.from(hex, "hex").toString("base64");

/** The first 32 bytes of HKDF-SHA-256 without a salt, written out. */
function hkdf(secretHex: string, info: string): string {
  const key = createHmac("sha256", Buffer.alloc(32)).update(secretHex, "hex").digest();
  return createHmac("sha256", key).update(`${info}\u0001`).digest("hex");
}

test("the session key is HKDF (RFC 5869) of the X25519 secret (RFC 7748)", () => {
  expect(hkdf("0b".repeat(22), "")).toBe(
    "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d",
  );
  const alice = "77076d0a7318a57d3c16c17251b26645df4c2f87ebc0992ab177fba51db92c2a";
  const bob = "de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f";
  const secret = "4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742";
  const key = deriveSessionKey(
    `x25519-priv:${base64(`302e020100300506032b656e04220420${alice}`)}`,
    base64(`302a300506032b656e032100${bob}`),
  );
  expect(key.toString("hex")).toBe(hkdf(secret, "morvint-e2ee-session-v1"));
});

test("key strings hold the Ed25519 pair of RFC 8032", () => {
  const secret = "9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60";
  const known = "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a";
  const own = `ed25519-priv:${base64(`302e020100300506032b657004220420${secret}`)}`;
  const published = parsePublicKeyString(`ed25519:${base64(`302a300506032b6570032100${known}`)}`);
  expect(createPublicKey(parsePrivateKeyString(own)).equals(published)).toBe(true);
});

// Test case 14 of the paper that defines GCM: key, IV and plaintext are zeros.
const zeroKey = Buffer.alloc(32);
const hex = {
  iv: "00".repeat(12),
  ciphertext: "cea7403d4d606b6e074ec5d3baf39d18",
  tag: "d0d1c8a799996bf0265b98b5d48ab919",
};
const [iv, ciphertext, tag] = [hex.iv, hex.ciphertext, hex.tag].map(base64);
const envelope = (record: object) => btoa(JSON.stringify(record));

test.each([
  ["a record", envelope({ iv, ciphertext, tag })],
  ["a record with the other names", envelope({ nonce: iv, data: ciphertext, authTag: tag })],
  ["the raw form", base64(hex.iv + hex.ciphertext + hex.tag)],
  ["a quoted record", ` "${envelope({ iv, ciphertext, tag })}"\n`],
])("the AES-GCM vector decrypts as %s", (_name, text) => {
  expect(decryptE2eeEnvelope(text, zeroKey)).toBe("\0".repeat(16));
});

test.each([
  ["no tag", envelope({ iv, ciphertext }), "tag length"],
  ["a cut tag", envelope({ iv, ciphertext, tag: base64(hex.tag.slice(0, 24)) }), "tag length"],
  ["a wrong tag", envelope({ iv, ciphertext, tag: ciphertext }), "unable to authenticate"],
  ["27 raw bytes", base64("00".repeat(27)), "Ciphertext too short"],
])("an envelope with %s is refused", (_name, text, error) => {
  expect(() => decryptE2eeEnvelope(text, zeroKey)).toThrow(error);
});

test("a message comes back as it was, and never encrypts alike twice", () => {
  const [key, message] = [randomBytes(32), { text: "Grüße" }];
  const text = encryptE2eeEnvelope(message, key);
  expect(decryptE2eeEnvelope(text, key)).toEqual(message);
  expect(encryptE2eeEnvelope(message, key)).not.toBe(text);
});
