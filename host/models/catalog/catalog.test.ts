/*
 * Runs the catalog, the model lists, the stored selections and the token limits against the
 * scripted server that startModelTests provides. A test scripts the replies and sets an address or
 * a key, then calls the code under test and counts server.requests to tell a kept answer from a
 * new one. The catalog and Google's lists live in module variables, so what one call has loaded is
 * still there for the next, and the order of the calls within a test matters.
 */
import { keysFor, startModelTests } from "../test-support/model-calls.ts";
import { expect, test, vi } from "vitest";
import { modelSelectionKey } from "#bridge/shared/model-effort.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import {
  compactionThreshold,
  getModelContextWindow,
  resolveMaxOutputTokens,
  THINKING_ROOM,
} from "../limits.ts";
import { MODEL_OPTIONS } from "./built-in-models.ts";
import { CLOUD_PROVIDERS } from "./built-in-providers.ts";
import { getLanguageModelCatalog, resolveModelAlias } from "./catalog.ts";
import { listLanguageModelProviders, listLanguageModels, listModelsByProvider } from "./lists.ts";
import { resolveSelectedModel, resolveStoredModelSelection } from "./selection.ts";

const { server } = startModelTests();

const names = async (providerId: string) =>
  (await listLanguageModels({ providerId })).map(({ apiName }) => apiName);

test("without a catalog service the built-in models are listed, and nothing is fetched", async () => {
  vi.stubEnv("FAKE_LLM_PORT", "");
  const models = await listModelsByProvider();
  // Comparing the arrays checks the order too: the built-in cloud providers in their own order,
  // without the local ones.
  expect(Object.keys(models)).toEqual(CLOUD_PROVIDERS.map(({ id }) => id));
  expect(models).toMatchObject(MODEL_OPTIONS);
  expect(server.requests).toEqual([]);
});

test("the service's catalog is fetched once, completed, and refreshed in the background", async () => {
  vi.stubEnv("VELKRIN_STUDIO_LANGUAGE_MODEL_CATALOG_URL", `${server.url}/catalog`);
  // With only Date replaced, the clock can be moved by hand while the request timeout and the
  // polling below keep running on real timers.
  vi.useFakeTimers({ toFake: ["Date"] });
  const resolvedModel = { providerId: "anthropic", apiName: "new" };
  // The expiry given here is long past, yet a single request is expected below. So the expiry that
  // is kept must lie ahead of the present, or the next call would already start a refresh.
  server.script(/catalog/, () =>
    Response.json({
      version: "2",
      expiresAt: "2001-01-01T00:00:00Z",
      providers: [{ id: "anthropic", displayName: "Renamed", type: "cloud" }],
      modelsByProvider: {
        anthropic: [{ apiName: "new", displayName: "New", description: "" }],
        xai: [],
        auto: [],
      },
      aliases: [{ id: "velkrinStudio/auto/anthropic", resolvedModel }],
    }),
  );
  // Both calls start before a catalog exists, and the second has to join the request of the first.
  const [providers] = await Promise.all([listLanguageModelProviders(), getLanguageModelCatalog()]);
  // The reply gives anthropic a new name but no gateway prefix or key variable; these are filled
  // in. openai is absent from the reply and follows after it.
  expect(providers.slice(0, 2)).toMatchObject([
    { name: "Renamed", gatewayPrefix: "anthropic/", envVarName: "ANTHROPIC_API_KEY" },
    { id: "openai" },
  ]);
  // An empty list from the service counts as an answer for xai, whereas auto still has its
  // built-in models.
  expect(await Promise.all(["anthropic", "xai", "auto"].map(names))).toEqual([
    ["new"],
    [],
    ["auto", "free", "value"],
  ]);
  expect(await resolveModelAlias("velkrinStudio/auto/anthropic")).toEqual(resolvedModel);
  // The reply has no alias for openai, so a built-in one has to answer.
  expect(await resolveModelAlias("velkrinStudio/auto/openai")).toMatchObject({
    apiName: "gpt-5.5",
  });
  expect(server.requests).toHaveLength(1);

  // An hour takes the clock past the expiry of the kept catalog.
  vi.advanceTimersByTime(3_600_000);
  // Holding the reply back keeps the refresh in flight, so both calls below must get the old
  // catalog without waiting for it.
  const reply = Promise.withResolvers<Response>();
  server.script(/catalog/, () => reply.promise);
  expect((await getLanguageModelCatalog()).source).toBe("remote");
  expect((await getLanguageModelCatalog()).source).toBe("remote");
  // This reply fails the schema, and the fallback then takes the place of the catalog loaded
  // earlier. Nobody awaits the refresh, hence the polling.
  reply.resolve(Response.json({ version: "malformed" }));
  await expect.poll(async () => (await getLanguageModelCatalog()).source).toBe("fallback");
  expect(server.requests).toHaveLength(2);
});

test("Google's own list adds the chat models that the catalog lacks", async () => {
  // Read before a key is set, so Google is not asked and this is the list without discoveries.
  const curated = await names("google");
  writeSettings({ providerSettings: keysFor("google") });
  const model = (name: string, more = {}) => ({
    name: `models/${name}`,
    supportedGenerationMethods: ["generateContent"],
    ...more,
  });
  // One entry for each reason to be left out: gemini-2.5-pro has a curated successor, gemini-9-tts
  // is not for chat, gemma-3 has another prefix and gemini-8 can't generate content. Only gemini-9
  // remains, and it stands on the second page.
  const pages = {
    first: {
      models: [
        model("gemini-2.5-pro", { thinking: true }),
        model("gemini-9-tts"),
        model("gemma-3"),
      ],
      nextPageToken: "next",
    },
    next: {
      models: [
        model("gemini-9", { thinking: true, inputTokenLimit: 9000 }),
        model("gemini-8", { supportedGenerationMethods: [] }),
      ],
    },
  };
  server.script(
    /GET .*v1beta\/models$/,
    ({ url }) => Response.json(url.includes("pageToken=next") ? pages.next : pages.first),
    { times: Infinity },
  );
  server.requests.length = 0;
  expect(await names("google")).toEqual([...curated, "gemini-9"]);

  const minimal = { provider: "google", effortLevel: "minimal" };
  // Google reports that gemini-9 thinks, which makes "minimal" one of its levels, so the selection
  // comes back unchanged.
  const discovered = { ...minimal, name: "gemini-9" };
  expect(await resolveStoredModelSelection(discovered)).toEqual(discovered);
  expect(await getModelContextWindow(discovered)).toBe(9000);

  // Two requests are the two pages. The list, the selection and the context window were all
  // answered from one discovery.
  expect(server.requests).toHaveLength(2);

  // The successor does not take "minimal", so the stored level gives way to "medium".
  const stored = await resolveStoredModelSelection({ ...minimal, name: "gemini-2.5-pro" });
  expect(stored).toMatchObject({ name: "gemini-3.1-pro-preview", effortLevel: "medium" });
});

test("a list that Google refuses is not asked for again at once", async () => {
  // Discovered lists are kept by key, so this has to be a key that no earlier test has used;
  // otherwise the refusal would never be reached.
  writeSettings({ providerSettings: { google: { apiKey: { value: "a-restricted-key" } } } });
  const refuse = () => new Response("{}", { status: 403 });
  server.script(/GET .*v1beta\/models$/, refuse, { times: Infinity });
  server.requests.length = 0;
  // Both calls fall back to the curated models, the second because the failed attempt is still
  // remembered.
  expect(await names("google")).toEqual(await names("google"));
  expect(server.requests).toHaveLength(1);
});

test("a model that was switched off runs with the effort that the picker shows for its successor", async () => {
  const key = (name: string) => modelSelectionKey({ provider: "openai", name });
  // Both names have a preference. "low" under the old name must lose to "high" under gpt-5.6, the
  // model that really runs.
  const resolved = await resolveSelectedModel({
    selectedModel: { provider: "openai", name: "gpt-5" },
    modelEffortPreferences: { '["openai","gpt-5",null]': "low", [key("gpt-5.6")]: "high" },
  });
  expect(resolved).toMatchObject({ name: "gpt-5.6", effortLevel: "high" });
});

test.each([
  ["anthropic", "claude-opus-4-8", 64_000],
  ["ollama", "unknown", undefined],
])("the output of %s %s is capped in economy mode", async (provider, name, limit) => {
  // Without economy mode an unknown model has no limit at all; with it, both rows end at the same
  // cap.
  expect(await resolveMaxOutputTokens({ provider, name }, false)).toBe(limit);
  expect(await resolveMaxOutputTokens({ provider, name }, true)).toBe(4096 + THINKING_ROOM);
});

test.each([
  [1_048_576, "google", 190_000],
  [1_000_000, "anthropic", 250_000],
  [128_000, "openai", 103_000],
  [24_000, "ollama", 18_000],
])("a window of %i tokens at %s compacts from %i", (window, provider, threshold) => {
  // The threshold lies 25,000 tokens below a window of 128,000 and 6,000 below one of 24,000. The
  // two windows of about a million compact far earlier, at 190,000 and 250,000.
  expect(compactionThreshold(window, provider)).toBe(threshold);
});
