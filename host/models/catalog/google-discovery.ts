/*
 * Asks Google which models a key can use, keeps the Gemini chat models and merges them behind the
 * curated ones. discoverGoogleModels answers from a map by key, or has fetchModels walk through
 * the pages. The map holds promises, not results, so callers that come while a request runs share
 * it. Failures are passed on to the caller, who has to fall back.
 */
import { z } from "zod";
import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { EffortSettings } from "#bridge/shared/model-effort.ts";
import { currentModel } from "#bridge/shared/models/retired-models.ts";
import { getGoogleBaseUrl } from "../addresses.ts";

const PAGE_SIZE = 1000;
const PAGE_TIMEOUT_MS = 5000;
/**
 * Matches anywhere in the name and in either case, so "gemini-9-tts" is dropped.
 */
const notForChat = /embedding|aqa|imagen|veo|tts|live|image/i;

const thinkingEfforts: EffortSettings = {
  defaultEffortLevel: "high",
  possibleEffortLevels: ["minimal", "low", "medium", "high"],
};

/**
 * A reply without models counts as an empty page. A limit that is present but zero or negative
 * makes the whole page fail.
 */
const pageSchema = z.object({
  models: z
    .array(
      z.object({
        name: z.string(),
        baseModelId: z.string().optional(),
        displayName: z.string().optional(),
        description: z.string().optional(),
        inputTokenLimit: z.int().positive().optional(),
        outputTokenLimit: z.int().positive().optional(),
        supportedGenerationMethods: z.array(z.string()).default([]),
        temperature: z.number().optional(),
        thinking: z.boolean().optional(),
      }),
    )
    .default([]),
  nextPageToken: z.string().optional(),
});

/**
 * Counted from the start of the request, while the shorter time for a failure counts from the
 * moment it failed.
 */
const lifetimeMs = 10 * 60_000;
const failureLifetimeMs = 60_000;
/** By key. A turn looks its model up several times. */
const lists = new Map<string, { models: Promise<LanguageModel[]>; expiresAt: number }>();

/** The Gemini chat models that this key can use, as asked for in the last minutes. */
export function discoverGoogleModels(apiKey: string): Promise<LanguageModel[]> {
  const known = lists.get(apiKey);
  if (known && known.expiresAt > Date.now()) return known.models;
  const list = { models: fetchModels(apiKey), expiresAt: Date.now() + lifetimeMs };
  lists.set(apiKey, list);
  // For that minute callers get the same rejected promise, so a refused key does not cause a
  // request at each lookup.
  list.models.catch(() => (list.expiresAt = Date.now() + failureLifetimeMs));
  return list.models;
}

async function fetchModels(apiKey: string): Promise<LanguageModel[]> {
  // When two entries have the same base model, the later one wins but keeps the place of the
  // first.
  const byName = new Map<string, LanguageModel>();
  let pageToken: string | undefined;
  // One page that fails rejects the whole list; the pages before it are not returned.
  do {
    const page = await fetchPage(apiKey, pageToken);
    for (const model of page.models) {
      // Without a base id, "models/gemini-9" becomes "gemini-9", the form in which the curated
      // models are named.
      const apiName = model.baseModelId ?? model.name.replace(/^models\//, "");
      if (!apiName.startsWith("gemini-") || notForChat.test(apiName)) continue;
      // Entries that name no methods have an empty list here and are skipped as well.
      if (!model.supportedGenerationMethods.includes("generateContent")) continue;
      byName.set(apiName, {
        apiName,
        displayName: model.displayName ?? apiName,
        description: model.description,
        contextWindow: model.inputTokenLimit,
        maxOutputTokens: model.outputTokenLimit,
        temperature: model.temperature,
        effortSettings: model.thinking ? thinkingEfforts : undefined,
        type: "cloud",
      });
    }
    pageToken = page.nextPageToken;
  } while (pageToken);
  return [...byName.values()];
}

async function fetchPage(key: string, pageToken: string | undefined) {
  const url = new URL(`${getGoogleBaseUrl()}/models`);
  url.searchParams.set("pageSize", String(PAGE_SIZE));
  if (pageToken) url.searchParams.set("pageToken", pageToken);
  const response = await fetch(url, {
    // In the address Google refuses its newer keys.
    headers: { "x-goog-api-key": key },
    signal: AbortSignal.timeout(PAGE_TIMEOUT_MS),
  });
  if (!response.ok) {
    throw new VelkrinStudioError(
      `Google model discovery failed (${response.status})`,
      ErrorKind.External,
    );
  }
  return pageSchema.parse(await response.json());
}

/** A curated model replaces the discovered one of its name, and that of its predecessor. */
export function mergeDiscoveredModels(
  curated: readonly LanguageModel[],
  discovered: readonly LanguageModel[],
): LanguageModel[] {
  const names = new Set(curated.map(({ apiName }) => apiName));
  // gemini-2.5-pro leads to gemini-3.1-pro-preview, which is curated, so the older model is left
  // out. A name without a successor, such as gemini-9, is compared as it is.
  const current = ({ apiName: name }: LanguageModel) => currentModel({ provider: "google", name });
  return [...curated, ...discovered.filter((model) => !names.has(current(model).name))];
}
