import { ErrorKind, VelkrinStudioError } from "../errors.ts";

interface InvalidApiKeyCharacter {
  /** In UTF-16 code units. */
  index: number;
  codePoint: number;
}

function normalizeApiKeyInput(key: string | null | undefined): string {
  return key?.trim() ?? "";
}

/** A key travels in an HTTP header, so it may hold only printable ASCII without spaces. */
function findInvalidApiKeyCharacter(key: string): InvalidApiKeyCharacter | undefined {
  const index = key.search(/[^!-~]/);
  const codePoint = key.codePointAt(index);
  return codePoint === undefined ? undefined : { index, codePoint };
}

function invalidApiKeyCharacterMessage(
  providerName: string,
  { index, codePoint }: InvalidApiKeyCharacter,
): string {
  const hex = codePoint.toString(16).toUpperCase().padStart(4, "0");
  return `${providerName} API key contains an invalid character at index ${index} (U+${hex}). Paste only the raw API key, without labels, notes, or copied page text.`;
}

/** Returns the trimmed key, or nothing for an empty one. Throws for a key that cannot be sent. */
export function normalizeApiKey(
  key: string | null | undefined,
  providerName: string,
): string | undefined {
  const trimmed = normalizeApiKeyInput(key);
  const invalid = findInvalidApiKeyCharacter(trimmed);
  if (invalid) {
    throw new VelkrinStudioError(
      invalidApiKeyCharacterMessage(providerName, invalid),
      ErrorKind.Validation,
    );
  }
  return trimmed || undefined;
}
