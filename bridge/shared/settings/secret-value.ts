import { z } from "zod";

/** Marks a value that only the platform's secret store can read. */
export const secretStoreMarker = "secret-store";

/** A token or key. On disk `value` is encrypted as `encryptionType` says; in the host it is readable. */
export const secretValueSchema = z.object({
  value: z.string(),
  encryptionType: z.enum([secretStoreMarker, "plaintext"]).optional(),
  /** What windows get: `value` only hints at the secret. Sent back, it leaves the secret as it is. */
  isMasked: z.literal(true).optional(),
});
export type SecretValue = z.output<typeof secretValueSchema>;
