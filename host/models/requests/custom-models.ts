/*
 * Answers the requests that list a remote server's models and that save or delete the user's own
 * rows in `languageModels`. Texts are checked first, then the provider where one is named, and
 * only then does a write run, so a refused request leaves the table as it was. Creating and
 * editing share one path, told apart by whether the input has an id.
 */
import { and, eq } from "drizzle-orm";
import { z } from "zod";
import {
  type CustomModelInput,
  type CustomModelRef,
  languageModelContracts,
} from "#bridge/contracts/language-model.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, languageModels } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { isModelOfProvider } from "../catalog/lists.ts";
import { findProviderKey } from "../provider-key.ts";
import { requireRemoteProvider, requireText } from "./checks.ts";

const logger = createLogger("language_model_handlers");

export function registerCustomModelHandlers(): void {
  const { createCustomModel, deleteModel, deleteCustomModel, listServerModels } =
    languageModelContracts;
  registerContractHandler(listServerModels, (_event, { providerId }) =>
    fetchServerModels(providerId),
  );
  registerContractHandler(createCustomModel, (_event, input) => saveModel(input));
  registerContractHandler(deleteModel, (_event, input) => deleteModelOfProvider(input));
  registerContractHandler(deleteCustomModel, (_event, input) => deleteModelsNamed(input.modelId));
}

/**
 * Zod drops the other fields of each entry and throws on any other shape, which ends in the empty
 * list below.
 */
const serverModelsSchema = z.object({ data: z.array(z.object({ id: z.string() })) });

/** Not every server lists its models, so a failure is an empty list. */
async function fetchServerModels(providerId: string): Promise<string[]> {
  // Outside the `try`, so an unknown or local provider is an error for the caller and not an empty
  // list.
  const provider = await requireRemoteProvider(providerId, "fetched");
  if (!provider.apiBaseUrl) return [];
  try {
    const key = await findProviderKey(provider, readSettings());
    // Trailing slashes are cut first: a base that ends in `/v1//` gives `/v1/models`. Without a
    // key, no authorization header is sent.
    const response = await fetch(`${provider.apiBaseUrl.replace(/\/+$/, "")}/models`, {
      headers: key ? { authorization: `Bearer ${key}` } : {},
      signal: AbortSignal.timeout(5_000),
    });
    return serverModelsSchema.parse(await response.json()).data.map(({ id }) => id);
  } catch (error) {
    logger.info(`Provider "${providerId}" lists no models:`, errorMessage(error));
    return [];
  }
}

async function saveModel(input: CustomModelInput): Promise<void> {
  const { id, apiName, displayName, providerId } = input;
  requireText(apiName, "Model API name is required");
  requireText(displayName, "Model display name is required");
  requireText(providerId, "Provider ID is required");
  const provider = await requireRemoteProvider(providerId, "added");
  // At most one of the two provider columns is set, by the provider's type. An empty description
  // or a limit of 0 is stored as null.
  const row = {
    apiName,
    displayName,
    builtinProviderId: provider.type === "cloud" ? providerId : null,
    customProviderId: provider.type === "custom" ? providerId : null,
    description: input.description || null,
    max_output_tokens: input.maxOutputTokens || null,
    context_window: input.contextWindow || null,
  };
  if (id === undefined) {
    db.insert(languageModels).values(row).run();
    return;
  }
  // Both conditions must hold, so an id that belongs to another provider changes no row and ends
  // in the error below.
  const isEdited = and(eq(languageModels.id, id), isModelOfProvider(providerId));
  if (db.update(languageModels).set(row).where(isEdited).run().changes === 0) {
    throw new VelkrinStudioError("This model no longer exists", ErrorKind.NotFound);
  }
}

async function deleteModelOfProvider(model: CustomModelRef): Promise<void> {
  const { id, providerId, modelApiName } = model;
  // `&&` yields the first empty text of the two, so one check covers both.
  requireText(providerId && modelApiName, "Provider ID and Model API Name are required.");
  await requireRemoteProvider(providerId, "deleted");
  // `and` skips an undefined condition. Without an id, all rows of this name under the provider
  // go; with one, only that row, and only if its name matches too.
  const { changes } = db
    .delete(languageModels)
    .where(
      and(
        isModelOfProvider(providerId),
        eq(languageModels.apiName, modelApiName),
        id === undefined ? undefined : eq(languageModels.id, id),
      ),
    )
    .run();
  if (changes > 0) {
    logger.info(
      `Successfully deleted ${changes} custom model(s) with apiName=${modelApiName} for provider=${providerId}`,
    );
  } else {
    // A model that is already gone is no error here, unlike in `deleteModelsNamed`.
    logger.warn(
      `No custom model found matching providerId=${providerId} and apiName=${modelApiName} for deletion.`,
    );
  }
}

/**
 * Goes by the name alone, so models of the same name go together, whichever provider they belong
 * to.
 */
function deleteModelsNamed(apiName: string): void {
  requireText(apiName, "Model API name (modelId) is required");
  const { changes } = db.delete(languageModels).where(eq(languageModels.apiName, apiName)).run();
  if (changes === 0) {
    throw new VelkrinStudioError(
      `A model with API name (modelId) "${apiName}" was not found`,
      ErrorKind.NotFound,
    );
  }
}
