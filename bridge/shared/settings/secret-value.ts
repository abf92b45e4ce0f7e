import { z } from "zod";

/** Marks a value that only the platform's secret store can read. */
export const secretStoreMarker = "secret-store";

/** A token or key. On disk `value` is encrypted as `encryptionType` says; in memory it is readable. */
export const secretValueSchema = z.object({
  value: z.string(),
  encryptionType: z.enum([secretStoreMarker, "plaintext"]).optional(),
});
export type SecretValue = z.output<typeof secretValueSchema>;
