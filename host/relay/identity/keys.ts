// Keys travel and are stored as a prefix and the base64 of their DER encoding.
import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
} from "node:crypto";

export interface IdentityKeys {
  signingPublicKey: string;
  signingPrivateKey: string;
  encryptionPublicKey: string;
  encryptionPrivateKey: string;
}

export const sessionKeyLength = 32;

export function generateIdentityKeys(): IdentityKeys {
  const signing = generateKeyPairSync("ed25519");
  const encryption = generateKeyPairSync("x25519");
  return {
    signingPublicKey: `ed25519:${encode(signing.publicKey, "spki")}`,
    signingPrivateKey: `ed25519-priv:${encode(signing.privateKey, "pkcs8")}`,
    encryptionPublicKey: `x25519:${encode(encryption.publicKey, "spki")}`,
    encryptionPrivateKey: `x25519-priv:${encode(encryption.privateKey, "pkcs8")}`,
  };
}

export function parsePrivateKeyString(text: string): KeyObject {
  return createPrivateKey({ key: decode(text), format: "der", type: "pkcs8" });
}

export function parsePublicKeyString(text: string): KeyObject {
  return createPublicKey({ key: decode(text), format: "der", type: "spki" });
}

/** A key is the same with and without its prefix. */
export const isSameKey = (one: string, other: string): boolean => decode(one).equals(decode(other));

/** Both ends get the same key from their own private key and the other's public key. */
export function deriveSessionKey(
  ownPrivateKey: string,
  peerPublicKey: string,
  salt = "",
  info = "morvint-e2ee-session-v1",
): Buffer {
  const secret = diffieHellman({
    privateKey: parsePrivateKeyString(ownPrivateKey),
    publicKey: parsePublicKeyString(peerPublicKey),
  });
  return Buffer.from(hkdfSync("sha256", secret, salt, info, sessionKeyLength));
}

function encode(key: KeyObject, type: "spki" | "pkcs8"): string {
  return key.export({ format: "der", type }).toString("base64");
}

function decode(text: string): Buffer {
  return Buffer.from(text.slice(text.indexOf(":") + 1), "base64");
}
