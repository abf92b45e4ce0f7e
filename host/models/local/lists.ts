/*
 * Lists the chat models of local Ollama and LM Studio servers in one common shape. Ollama's reply
 * is fetched and checked here, while LM Studio's comes from the reader that also serves the code
 * for context windows. Connection errors pass through both functions unchanged.
 */
import { z } from "zod";
import type { LocalModel } from "#bridge/contracts/language-model.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { localModelName } from "#bridge/shared/models/local-model-name.ts";
import { createLogger } from "#host/base/logging.ts";
import { getOllamaBaseUrl } from "../addresses.ts";
import { connect } from "./connect.ts";
import { readLmStudioModels } from "./lm-studio.ts";

const ollamaLogger = createLogger("ollama_handler");
const lmStudioLogger = createLogger("lmstudio_handler");

const ollamaTagsSchema = z.object({ models: z.array(z.object({ name: z.string() })).nullish() });

export async function fetchOllamaModels(): Promise<{ models: LocalModel[] }> {
  const address = getOllamaBaseUrl();
  const response = await connect("Ollama", address, "/api/tags");
  if (!response.ok) throw externalError(`Failed to fetch model: ${response.statusText}`);
  // Turns a body that is not JSON into null, so that it fails the schema like any other unusable
  // reply.
  const tags = ollamaTagsSchema.safeParse(await response.json().catch(() => null));
  if (!tags.success) throw externalError("Failed to fetch models from Ollama");
  // The model name keeps the server's spelling, tag included; only the display name is made
  // readable.
  const models = (tags.data.models ?? []).map(({ name }) => ({
    provider: "ollama" as const,
    modelName: name,
    displayName: localModelName({ provider: "ollama", name }),
  }));
  ollamaLogger.info(`Successfully fetched ${models.length} models from Ollama`);
  return { models };
}

export async function listLmStudioModels(): Promise<{ models: LocalModel[] }> {
  const list = await readLmStudioModels();
  // Undefined stands for an error status or an unreadable reply. An empty list is truthy, so a
  // server without models gives an empty result.
  if (!list) throw externalError("Failed to fetch models from LM Studio");
  const models = list
    .filter(({ type }) => type !== "embeddings" && type !== "embedding")
    .map(({ id }) => ({ provider: "lmstudio" as const, modelName: id, displayName: id }));
  lmStudioLogger.info(`Successfully fetched ${models.length} models from LM Studio`);
  return { models };
}
