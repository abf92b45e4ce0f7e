/*
 * Puts one table of settings and environment variables through `isProviderConfigured`, and each
 * row a second time as still loading, when the answer has to be false.
 */
import { expect, test } from "vitest";
import type { ProviderSetting } from "#bridge/shared/settings-record.ts";
import { isProviderConfigured } from "./provider-configured.ts";

const secret = (value: string) => ({ value, encryptionType: "plaintext" }) as const;

// An empty key counts as none. Vertex is refused with an API key because it needs the service
// account key. Azure is refused with a key in both places because neither has a resource name.
test.for<[string, ProviderSetting, Record<string, string>, boolean]>([
  ["openai", { apiKey: secret("sk") }, {}, true],
  ["openai", { apiKey: secret("") }, {}, false],
  ["google", {}, { GEMINI_API_KEY: "k" }, true],
  ["custom::lab", {}, { LAB_KEY: "k" }, true],
  ["vertex", { apiKey: secret("k"), projectId: "p", location: "eu" }, {}, false],
  ["vertex", { serviceAccountKey: secret("k"), projectId: "p", location: "eu" }, {}, true],
  ["azure", { apiKey: secret("k") }, { AZURE_API_KEY: "k" }, false],
  ["azure", {}, { AZURE_API_KEY: "k", AZURE_RESOURCE_NAME: "r" }, true],
])("%s with %o and the variables %o", ([id, setting, envVars, expected]) => {
  // The variable `LAB_KEY` is known only through this provider entry.
  const facts = {
    settings: { providerSettings: { [id]: setting } },
    envVars,
    providerData: [
      { id: "custom::lab", name: "Lab", type: "custom", envVarName: "LAB_KEY" } as const,
    ],
    isLoading: false,
  };
  expect(isProviderConfigured(id, facts)).toBe(expected);
  expect(isProviderConfigured(id, { ...facts, isLoading: true })).toBe(false);
});
