/*
 * Keeps one language model catalog in memory for the whole process and looks up model aliases in
 * it. getLanguageModelCatalog decides between the built-in catalog, the kept one and a new fetch;
 * refresh alone writes the two variables that hold this state. A failed fetch arrives there as
 * null and turns into the built-in catalog, so callers see a fallback instead of an error.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { getLanguageModelCatalogUrl } from "../addresses.ts";
import type { ModelAlias } from "./aliases.ts";
import {
  buildFallbackLanguageModelCatalog,
  type LanguageModelCatalog,
  normalizeRemoteLanguageModelCatalog,
  remoteLanguageModelCatalogSchema,
} from "./catalog-format.ts";

const logger = createLogger("remote_language_model_catalog");

const FETCH_TIMEOUT_MS = 5000;

/**
 * Undefined until the first fetch has ended, and never again after that.
 */
let current: LanguageModelCatalog | undefined;
/**
 * Set while a fetch runs, so that callers share it instead of starting another.
 */
let inFlight: Promise<LanguageModelCatalog> | undefined;

/**
 * Never fails. Only the first callers wait for the catalog service: an expired catalog is returned
 * as it is and refreshed in the background.
 */
export async function getLanguageModelCatalog(): Promise<LanguageModelCatalog> {
  const url = getLanguageModelCatalogUrl();
  // Without an address the kept catalog is neither read nor replaced.
  if (!url) return buildFallbackLanguageModelCatalog();
  if (!current) return inFlight ?? refresh(url);
  if (current.expiresAt <= Date.now()) {
    if (inFlight) logger.info("Skipping language model catalog refresh because one is in flight");
    else void refresh(url);
  }
  return current;
}

export async function resolveModelAlias(
  aliasId: string,
): Promise<ModelAlias["resolvedModel"] | null> {
  const { aliases, source, version } = await getLanguageModelCatalog();
  const resolved = aliases.find(({ id }) => id === aliasId)?.resolvedModel ?? null;
  logger.info("Resolved builtin model alias", { aliasId, source, version, ...resolved });
  return resolved;
}

function refresh(url: string): Promise<LanguageModelCatalog> {
  // This relies on the fetch never rejecting. A rejection would leave inFlight set, and no later
  // refresh would start.
  inFlight = fetchRemoteLanguageModelCatalog(url).then((remote) => {
    inFlight = undefined;
    // A failed refresh replaces a catalog that was loaded before, too. The fallback's own expiry
    // then decides when the service is asked again.
    current = remote ?? buildFallbackLanguageModelCatalog();
    return current;
  });
  return inFlight;
}

async function fetchRemoteLanguageModelCatalog(url: string): Promise<LanguageModelCatalog | null> {
  logger.info("Fetching remote language model catalog", { url, timeoutMs: FETCH_TIMEOUT_MS });
  try {
    // The signal also covers reading the body, so a reply that stalls halfway ends in the catch
    // below.
    const response = await fetch(url, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) });
    if (!response.ok) {
      throw new VelkrinStudioError(
        `Failed to fetch language model catalog: ${response.status} ${response.statusText}`,
        ErrorKind.External,
      );
    }
    // A reply that does not fit the schema throws here and is treated like a failed request.
    const catalog = normalizeRemoteLanguageModelCatalog(
      remoteLanguageModelCatalogSchema.parse(await response.json()),
    );
    logger.info("Loaded remote language model catalog", {
      version: catalog.version,
      providers: catalog.providers.length,
      aliases: catalog.aliases.length,
      themeOptions: catalog.themeGenerationOptions.length,
    });
    return catalog;
  } catch (error) {
    logger.warn("Failed to fetch remote language model catalog", error);
    return null;
  }
}
