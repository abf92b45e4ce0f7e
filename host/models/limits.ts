import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { findCatalogModel } from "./catalog/selection.ts";
import { lmStudioWindow } from "./local/lm-studio.ts";
import { bytesPerToken } from "./local/window.ts";
import { findOllamaModel, ollamaWindow } from "./local/ollama.ts";

const DEFAULT_CONTEXT_WINDOW = 128_000;
const ECONOMY_MAX_OUTPUT_TOKENS = 4096;
/** Thoughts count as output, and would leave nothing of a short limit for the answer. */
export const THINKING_ROOM = 8192;

/** Tokens that are kept free below the context window, but never more than this share of it. */
const COMPACTION_MARGIN = 25_000;
const COMPACTION_MARGIN_SHARE = 0.25;
const COMPACTION_CAPS: Readonly<Record<string, number>> = { google: 190_000, openai: 220_000 };
const DEFAULT_COMPACTION_CAP = 250_000;

interface LocalWindow {
  present: number;
  /** To which it can grow. Some servers don't tell. */
  largest?: number | undefined;
}

/** Asks the servers of local models for their context windows, which are in no catalog. */
const localWindows: Readonly<Record<string, (name: string) => Promise<LocalWindow>>> = {
  async ollama(name) {
    const info = await findOllamaModel(name);
    return { present: await ollamaWindow(name, info ?? {}), largest: info?.largestWindow };
  },
  lmstudio: lmStudioWindow,
};

async function readWindow(model: ModelSelection): Promise<LocalWindow> {
  // A server that does not run fails the turn itself, with a better reason.
  const local = await localWindows[model.provider]?.(model.name).catch(() => undefined);
  if (local) return local;
  return { present: (await findCatalogModel(model))?.contextWindow || DEFAULT_CONTEXT_WINDOW };
}

/** How many characters of a project, most of which have one byte, fit into a request, beside the conversation and its answer. */
export async function getCodebaseRoom(model: ModelSelection): Promise<number> {
  const window = await getLargestContextWindow(model);
  return (window - Math.min(40_000, window * 0.4)) * bytesPerToken;
}

export const getModelContextWindow = async (
  model: ModelSelection = readSettings().selectedModel,
): Promise<number> => (await readWindow(model)).present;

/** A local model gets a larger window once a call needs it. */
export async function getLargestContextWindow(model: ModelSelection): Promise<number> {
  const { present, largest = present } = await readWindow(model);
  return largest;
}

async function getModelMaxOutputTokens(model: ModelSelection): Promise<number | undefined> {
  return (await findCatalogModel(model))?.maxOutputTokens;
}

export async function getModelTemperature(model: ModelSelection): Promise<number | undefined> {
  return (await findCatalogModel(model))?.temperature;
}

/** Returns nothing where the provider's own default applies. */
export async function resolveMaxOutputTokens(
  model: ModelSelection,
  isEconomyMode: boolean,
): Promise<number | undefined> {
  const limit = await getModelMaxOutputTokens(model);
  return isEconomyMode
    ? Math.min(limit ?? Infinity, ECONOMY_MAX_OUTPUT_TOKENS + THINKING_ROOM)
    : limit;
}

export function estimateTokens(text: string): number {
  return Math.ceil(text.length / 4);
}

export function estimateMessagesTokens(messages: readonly { content: string }[]): number {
  return messages.reduce((sum, { content }) => sum + estimateTokens(content), 0);
}

export function compactionThreshold(contextWindow: number, providerId: string): number {
  const cap = COMPACTION_CAPS[providerId] ?? DEFAULT_COMPACTION_CAP;
  const margin = Math.min(COMPACTION_MARGIN, contextWindow * COMPACTION_MARGIN_SHARE);
  return Math.min(cap, contextWindow - margin);
}
