/*
 * Pins down how strict the settings schemas are, and what is derived from a record. A change,
 * checked with the partial userSettingsSchema, must hold valid values; a stored file, checked with
 * storedUserSettingsSchema, is read more leniently. The tests share one default record and spread
 * it into new objects, so none of them alters it for the next.
 */
import { expect, test } from "vitest";
import {
  defaultUserSettings,
  getEffectiveDefaultChatMode,
  isSupabaseConnected,
  normalizeChatMode,
  shouldWarnPnpmMinimumReleaseAge,
  storedUserSettingsSchema,
  userSettingsSchema,
} from "./settings-record.ts";

const defaults = defaultUserSettings("11111111-2222-4333-8444-555555555555");
/**
 * Only the top-level keys become optional; an organization inside supabase still needs both of its
 * tokens.
 */
const change = userSettingsSchema.partial();

test("the defaults are a valid record and leave the remote default free", () => {
  expect(userSettingsSchema.parse(defaults)).toEqual(defaults);
  // An absent key means that the user has not chosen; false would count as a choice.
  expect(defaults).not.toHaveProperty("blockUnsafeNpmPackages");
});

// 49 and 801 lie just outside the range of 50 to 800.
test.each([
  ["tool-call steps below the range", { maxToolCallSteps: 49 }],
  ["tool-call steps above the range", { maxToolCallSteps: 801 }],
  ["a zoom level as a number", { zoomLevel: 100 }],
  ["the former name of a chat mode", { selectedChatMode: "agent" }],
  [
    "an organization without its refresh token",
    {
      supabase: {
        organizations: { acme: { accessToken: { value: "t" }, expiresIn: 1, tokenTimestamp: 1 } },
      },
    },
  ],
])("a change with %s is refused", (_, partial) => {
  expect(change.safeParse(partial).success).toBe(false);
});

test("a change keeps unknown keys, keys of a provider's own and keys to remove", () => {
  const partial = {
    keyOfANewerVersion: [1],
    providerSettings: { custom: { apiKey: { value: "k" }, region: "eu" } },
    vercelAccessToken: undefined,
  };
  // toStrictEqual, because toEqual would also pass if the key holding undefined, which asks for a
  // removal, were dropped.
  expect(change.parse(partial)).toStrictEqual(partial);
});

test("an odd option of a provider leaves its key and all other settings readable", () => {
  const vertex = { apiKey: { value: "k" }, location: null };
  const settings = storedUserSettingsSchema.parse({ ...defaults, providerSettings: { vertex } });
  // The null location is caught and becomes undefined, which toEqual treats like a missing key.
  expect(settings.providerSettings).toEqual({ vertex: { apiKey: { value: "k" } } });
});

test("a settings file may hold what older versions wrote", () => {
  const old = { ...defaults, selectedChatMode: "agent", maxToolCallSteps: 5000 };
  // Reading converts nothing: "agent" and 5000 come out as they were stored.
  expect(storedUserSettingsSchema.parse(old)).toEqual(old);
});

test("values that follow from the record", () => {
  expect(normalizeChatMode("agent")).toBe("build");
  expect(normalizeChatMode("plan")).toBe("plan");
  expect(getEffectiveDefaultChatMode({})).toBe("local-agent");
  expect(getEffectiveDefaultChatMode({ defaultChatMode: "plan" })).toBe("plan");

  const token = { value: "t" };
  const organization = { accessToken: token, refreshToken: token, expiresIn: 1, tokenTimestamp: 1 };
  expect(isSupabaseConnected(undefined)).toBe(false);
  expect(isSupabaseConnected({ supabase: { organizations: {} } })).toBe(false);
  expect(isSupabaseConnected({ supabase: { accessToken: token } })).toBe(true);
  expect(isSupabaseConnected({ supabase: { organizations: { acme: organization } } })).toBe(true);

  // The defaults switch the warning on and have no key that hides it.
  expect(shouldWarnPnpmMinimumReleaseAge(defaults)).toBe(true);
  expect(
    shouldWarnPnpmMinimumReleaseAge({ ...defaults, hidePnpmMinimumReleaseAgeWarning: true }),
  ).toBe(false);
});
