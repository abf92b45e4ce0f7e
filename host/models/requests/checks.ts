/*
 * Guards that request handlers run on their input before they read or write: an empty text or an
 * unsuitable provider ends the request with an error whose kind says why.
 */
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findProvider } from "../catalog/lists.ts";

export function requireText(value: string, message: string): void {
  if (!value) throw new VelkrinStudioError(message, ErrorKind.Validation);
}

/**
 * Returns the error and leaves the `throw` to the caller, where TypeScript then knows that the
 * provider exists.
 */
export function providerNotFound(id: string): VelkrinStudioError {
  return new VelkrinStudioError(`Provider with ID "${id}" not found`, ErrorKind.NotFound);
}

/** The models of a local provider are those of its server: there is nothing to list or change. */
export async function requireRemoteProvider(
  providerId: string,
  action: "fetched" | "added" | "deleted",
): Promise<LanguageModelProvider> {
  const provider = await findProvider(providerId);
  if (!provider) throw providerNotFound(providerId);
  if (provider.type === "local") {
    throw new VelkrinStudioError(`Local models cannot be ${action}`, ErrorKind.External);
  }
  return provider;
}
