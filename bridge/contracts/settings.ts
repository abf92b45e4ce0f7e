import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import {
  providerSettingSchema,
  userSettingsSchema,
  webAutomationBrowserSchema,
} from "#bridge/shared/settings-record.ts";

const tessorinBridgeStatusSchema = z.object({
  /** The local servers of the bridge are up. */
  running: z.boolean(),
  extensionConnected: z.boolean(),
  lastError: z.string().nullable(),
});
export type TessorinBridgeStatus = z.infer<typeof tessorinBridgeStatusSchema>;

const installedBrowserSchema = z.object({
  id: webAutomationBrowserSchema.exclude(["auto"]),
  name: z.string(),
  executablePath: z.string().nullable(),
  /** The default profile's folder, if there is one. */
  profilePath: z.string().nullable(),
  detected: z.boolean(),
  /** How the embedded browser can use the sessions that the user is signed in to there. */
  sessionImport: z.enum(["embedded-profile", "external-bridge", "unsupported"]),
  note: z.string(),
});
export type InstalledBrowser = z.infer<typeof installedBrowserSchema>;

const settings: QueryInvalidationScope = { family: "settings" };

export const settingsContracts = {
  /** Keys and tokens are masked. */
  getUserSettings: defineContract({
    channel: "get-user-settings",
    input: z.void(),
    output: userSettingsSchema,
  }),
  /** Replaces the given keys, each as a whole, and returns the whole record. */
  setUserSettings: defineContract({
    channel: "set-user-settings",
    input: userSettingsSchema.partial(),
    output: userSettingsSchema,
    invalidates: ({ providerSettings }) => [
      settings,
      // What a prompt sends depends on many of them.
      { family: "token-count" },
      // Which models Google lists depends on the key.
      ...(providerSettings ? [{ family: "language-models" } as const] : []),
    ],
    originHandles: () => [settings],
  }),
  /** One provider's entry with its keys in clear, for the fields that show or edit them. */
  revealProviderSetting: defineContract({
    channel: "reveal-provider-setting",
    input: z.object({ providerId: z.string() }),
    output: providerSettingSchema,
  }),
  /** Without `apiKey` the saved one is checked. A key that does not pass is an error, whose kind says why. */
  validateProviderApiKey: defineContract({
    channel: "validate-provider-api-key",
    input: z.object({
      provider: z.enum(["google", "openrouter", "auto"]),
      apiKey: z.string().optional(),
    }),
    output: z.object({ ok: z.literal(true) }),
  }),
  getTessorinBridgeStatus: defineContract({
    channel: "get-tessorin-bridge-status",
    input: z.void(),
    output: tessorinBridgeStatusSchema,
  }),
  /** Every browser that the system knows, found or not. */
  getInstalledBrowsers: defineContract({
    channel: "get-installed-browsers",
    input: z.void(),
    output: z.array(installedBrowserSchema),
  }),
};
