/*
 * Lists the models that local Ollama and LM Studio servers offer, in one common shape. Both
 * functions fetch through connect, check the reply against a schema and map it to provider, model
 * name and display name. A server that can't be reached gives a precondition error, an unusable
 * reply an external one.
 */
import { z } from "zod";
import type { LocalModel } from "#bridge/contracts/language-model.ts";
import { ErrorKind, externalError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { getLmStudioBaseUrl, getOllamaBaseUrl } from "./addresses.ts";

const ollamaLogger = createLogger("ollama_handler");
const lmStudioLogger = createLogger("lmstudio_handler");

/**
 * "models" may be null or absent, which counts as an empty list and not as a failure.
 */
const ollamaTagsSchema = z.object({ models: z.array(z.object({ name: z.string() })).nullish() });
const lmStudioModelsSchema = z.object({
  data: z.array(z.object({ id: z.string(), type: z.string().optional() })),
});

export async function fetchOllamaModels(): Promise<{ models: LocalModel[] }> {
  const address = getOllamaBaseUrl();
  const response = await connect("Ollama", address, "/api/tags");
  if (!response.ok) throw externalError(`Failed to fetch model: ${response.statusText}`);
  // A body that is not JSON becomes null, which the schema refuses, so both cases end in the same
  // error below.
  const tags = ollamaTagsSchema.safeParse(await response.json().catch(() => null));
  if (!tags.success) throw externalError("Failed to fetch models from Ollama");
  const models = (tags.data.models ?? []).map(({ name }) => ({
    provider: "ollama" as const,
    modelName: name,
    displayName: ollamaDisplayName(name),
  }));
  ollamaLogger.info(`Successfully fetched ${models.length} models from Ollama`);
  return { models };
}

/** "deepseek-r1:latest" becomes "Deepseek R 1". */
function ollamaDisplayName(name: string): string {
  // Drops the tag, turns hyphens into spaces, sets the first number apart and capitalizes the
  // words: "qwen3:8b" becomes "qwen3", "qwen 3 " and at last "Qwen 3". The trim removes the space
  // left behind a number at the end.
  return name
    .replace(/:.*/, "")
    .replaceAll("-", " ")
    .replace(/\d+/, " $& ")
    .replaceAll(/(?<=^| )./g, (first) => first.toUpperCase())
    .trim();
}

export async function listLmStudioModels(): Promise<{ models: LocalModel[] }> {
  const response = await connect("LM Studio", getLmStudioBaseUrl(), "/api/v0/models");
  const list = lmStudioModelsSchema.safeParse(await response.json().catch(() => null));
  if (!response.ok || !list.success) throw externalError("Failed to fetch models from LM Studio");
  // Embedding models can't chat, so they are left out. A model for which the server names no type
  // stays in.
  const models = list.data.data
    .filter(({ type }) => type !== "embeddings" && type !== "embedding")
    .map(({ id }) => ({ provider: "lmstudio" as const, modelName: id, displayName: id }));
  lmStudioLogger.info(`Successfully fetched ${models.length} models from LM Studio`);
  return { models };
}

/** Most users run neither server, so that is an expected failure, which is not reported. */
async function connect(server: string, address: string, path: string): Promise<Response> {
  // Catches only a failed connection. A reply with an error status does not reject, so the callers
  // have to look at response.ok themselves.
  try {
    return await fetch(address + path);
  } catch (cause) {
    throw new VelkrinStudioError(
      `Could not connect to ${server}. Make sure it's running at ${address}`,
      ErrorKind.Precondition,
      { cause },
    );
  }
}
