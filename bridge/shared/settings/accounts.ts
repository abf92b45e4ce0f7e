import { z } from "zod";
import { openRecord } from "./open-record.ts";
import { secretValueSchema } from "./secret-value.ts";

// One odd option of one provider must not make all settings unreadable.
const providerOption = z.string().optional().catch(undefined);

/** A model provider's key and options; which options count depends on the provider. */
export const providerSettingSchema = openRecord({
  apiKey: secretValueSchema.optional(),
  resourceName: providerOption,
  projectId: providerOption,
  location: providerOption,
  serviceAccountKey: secretValueSchema.optional(),
});
export type ProviderSetting = z.output<typeof providerSettingSchema>;

export const githubUserSchema = z.object({ email: z.string() });

const supabaseOrganizationTokensSchema = z.object({
  accessToken: secretValueSchema,
  refreshToken: secretValueSchema,
  expiresIn: z.number(),
  tokenTimestamp: z.number(),
});
export type SupabaseOrganizationTokens = z.output<typeof supabaseOrganizationTokensSchema>;

/** Both times are in seconds. */
const accountTokensSchema = z.object({
  accessToken: secretValueSchema.optional(),
  refreshToken: secretValueSchema.optional(),
  expiresIn: z.number().optional(),
  tokenTimestamp: z.number().optional(),
});

export const neonSettingsSchema = accountTokensSchema;

export const supabaseSettingsSchema = accountTokensSchema.extend({
  /** By organization slug. */
  organizations: z.record(z.string(), supabaseOrganizationTokensSchema).optional(),
});
