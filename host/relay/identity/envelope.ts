// One message under AES-256-GCM: the base64 of a JSON record with iv, ciphertext and tag.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { sessionKeyLength } from "./keys.ts";

const ivLength = 12;
const authTagLength = 16;

const bytes = z
  .string()
  .transform((text) => Buffer.from(text, "base64"))
  .optional();
/** The second three are the names that some controllers write. */
const recordSchema = z.object({
  iv: bytes,
  ciphertext: bytes,
  tag: bytes,
  nonce: bytes,
  data: bytes,
  authTag: bytes,
});

export function encryptE2eeEnvelope(message: unknown, sessionKey: Buffer): string {
  assertKeyLength(sessionKey);
  const plaintext = typeof message === "string" ? message : JSON.stringify(message);
  const iv = randomBytes(ivLength);
  const cipher = createCipheriv("aes-256-gcm", sessionKey, iv, { authTagLength });
  const ciphertext = Buffer.concat([cipher.update(plaintext, "utf8"), cipher.final()]);
  const record = {
    version: 1,
    iv: iv.toString("base64"),
    ciphertext: ciphertext.toString("base64"),
    tag: cipher.getAuthTag().toString("base64"),
  };
  return Buffer.from(JSON.stringify(record)).toString("base64");
}

/** Returns the plaintext's JSON value, or the text itself when it is not JSON. */
export function decryptE2eeEnvelope(envelope: string, sessionKey: Buffer): unknown {
  assertKeyLength(sessionKey);
  const content = Buffer.from(envelope.trim().replaceAll(/^["']|["']$/g, ""), "base64");
  const { iv, ciphertext, tag } = readRecord(content) ?? readRawForm(content);
  // Without the length, a tag cut to four bytes would pass.
  const decipher = createDecipheriv("aes-256-gcm", sessionKey, iv, { authTagLength });
  decipher.setAuthTag(tag);
  const text = Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString();
  const value = parseJson(text);
  return value === undefined ? text : value;
}

function readRecord(content: Buffer) {
  const record = recordSchema.safeParse(parseJson(content.toString())).data ?? {};
  const { iv = record.nonce, ciphertext = record.data, tag = record.authTag } = record;
  return iv && ciphertext && { iv, ciphertext, tag: tag ?? Buffer.alloc(0) };
}

function readRawForm(content: Buffer) {
  if (content.length < ivLength + authTagLength)
    throw new Error("Ciphertext too short to contain IV and auth tag");
  return {
    iv: content.subarray(0, ivLength),
    ciphertext: content.subarray(ivLength, -authTagLength),
    tag: content.subarray(-authTagLength),
  };
}

function assertKeyLength({ length }: Buffer): void {
  if (length !== sessionKeyLength)
    throw new Error(`Invalid session key length: ${length} bytes (expected ${sessionKeyLength})`);
}
