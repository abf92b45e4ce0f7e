import { z } from "zod";

export const plaintextMarker = "plaintext";

/** Marks a value that only the platform's secret store can read; the older product had another text. */
export const secretStoreMarker = "secret-store";

/** A token or key. On disk `value` is encrypted as `encryptionType` says; in the host it is readable. */
export const secretValueSchema = z.object({
  value: z.string(),
  encryptionType: z.string().optional(),
  /** What windows get: `value` only hints at the secret. Sent back, it leaves the secret as it is. */
  isMasked: z.literal(true).optional(),
});
export type SecretValue = z.output<typeof secretValueSchema>;
