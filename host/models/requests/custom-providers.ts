/*
 * Creates, edits and deletes the user's own providers, and clears what refers to them by ID.
 * Creating and editing take the bare ID, and `toRow` adds the prefix under which rows, settings
 * and selections know the provider; a deletion takes the prefixed ID as it is. The row is written
 * first, and settings and selections are cleaned up only if that changed something.
 */
import { eq, sql } from "drizzle-orm";
import {
  type CustomProviderInput,
  type LanguageModelProvider,
  languageModelContracts,
} from "#bridge/contracts/language-model.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  CUSTOM_PROVIDER_ID_PREFIX,
  customProviderPatterns,
} from "#bridge/shared/models/providers.ts";
import { createLogger } from "#host/base/logging.ts";
import { chats, db, languageModelProviders, tasks } from "#host/core/database/index.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { providerNotFound, requireText } from "./checks.ts";

const logger = createLogger("language_model_handlers");

export function registerCustomProviderHandlers(): void {
  const { createCustomProvider, editCustomProvider, deleteCustomProvider } = languageModelContracts;
  registerContractHandler(createCustomProvider, (_event, input) => createProvider(input));
  registerContractHandler(editCustomProvider, (_event, input) => editProvider(input));
  registerContractHandler(deleteCustomProvider, (_event, input) =>
    deleteProvider(input.providerId),
  );
}

function createProvider(input: CustomProviderInput): LanguageModelProvider {
  const row = toRow(input);
  // An edit needs no such check, since an ID that matches no row is refused there.
  requireMatch("id", input.id, "A provider ID has no spaces");
  // The insert itself finds a duplicate: on a conflict it changes no row instead of throwing, and
  // the count of 0 becomes the error.
  const { changes } = db.insert(languageModelProviders).values(row).onConflictDoNothing().run();
  if (changes === 0) {
    throw new VelkrinStudioError(
      `A provider with ID "${input.id}" already exists`,
      ErrorKind.Conflict,
    );
  }
  // Comes after the insert, so a refused duplicate leaves the key of the existing provider alone.
  forgetInSettings(row.id);
  return { ...input, type: "custom" };
}

function editProvider(input: CustomProviderInput): LanguageModelProvider {
  // The ID only selects the row and is not among the updated fields. A left-out `envVarName`
  // arrives as null, so an edit clears it.
  const { id, ...fields } = toRow(input);
  const { changes } = db.update(languageModelProviders).set(fields).where(hasId(id)).run();
  if (changes === 0) throw providerNotFound(input.id);
  logger.info("Successfully updated provider");
  return { ...input, type: "custom" };
}

/** The database deletes the provider's models with it. */
function deleteProvider(id: string): void {
  requireText(id, "Provider ID is required");
  const { changes } = db.delete(languageModelProviders).where(hasId(id)).run();
  if (changes > 0) {
    forgetInSettings(id);
    forgetInSelections(id);
    logger.info(`Successfully deleted provider with ID "${id}".`);
  } else {
    logger.warn(`Provider with ID "${id}" not found. It might have been deleted already.`);
  }
}

/** A provider that is added under the same ID may be somebody else's, and must not get the old key. */
function forgetInSettings(id: string): void {
  // Each write below names only the setting it changes, so this one reading can serve the later
  // checks too.
  const settings = readSettings();
  const { providerSettings, selectedModel } = settings;
  const { [id]: forgotten, ...others } = providerSettings;
  if (forgotten) writeSettings({ providerSettings: others });
  // Else every new chat would begin with an error.
  if (selectedModel.provider === id)
    writeSettings({ selectedModel: { name: "auto", provider: "auto" } });
  // Else sub-agents and images would fail. Without a model of their own, others take its place.
  for (const key of ["routerModel", "selectedImageModel"] as const)
    if (settings[key]?.provider === id) writeSettings({ [key]: undefined });
}

/** What was to use its models goes on with the default one: a task of the night would only fail. */
function forgetInSelections(id: string): void {
  // For a row without a selection `json_extract` gives NULL, which equals nothing in SQL, so such
  // rows are not touched.
  for (const table of [chats, tasks])
    db.update(table)
      .set({ modelSelection: null })
      .where(sql`json_extract(${table.modelSelection}, '$.provider') = ${id}`)
      .run();
}

/**
 * The check for empty text comes before the pattern, so a missing URL is reported as missing and
 * not as malformed.
 */
function toRow({ id, name, apiBaseUrl, envVarName }: CustomProviderInput) {
  requireText(id, "Provider ID is required");
  requireText(name, "Provider name is required");
  requireText(apiBaseUrl, "API base URL is required");
  requireMatch("apiBaseUrl", apiBaseUrl, "An API base URL begins with http:// or https://");
  // A URL that ends in `/v1/chat/completions/` is stored with the ending `/v1`; one without that
  // suffix stays as it was entered.
  return {
    id: CUSTOM_PROVIDER_ID_PREFIX + id,
    name,
    // Services document the address of the requests themselves.
    api_base_url: apiBaseUrl.replace(/\/chat\/completions\/*$/, ""),
    env_var_name: envVarName || null,
  };
}

/**
 * The anchors make the pattern cover the whole text, and the group keeps them around all its
 * alternatives: `a|b` becomes `^(?:a|b)$`, which refuses `ax`.
 */
function requireMatch(field: keyof typeof customProviderPatterns, text: string, problem: string) {
  if (!new RegExp(`^(?:${customProviderPatterns[field]})$`).test(text))
    throw new VelkrinStudioError(problem, ErrorKind.Validation);
}

function hasId(id: string) {
  return eq(languageModelProviders.id, id);
}
