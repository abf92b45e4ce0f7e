import { parseJson } from "#bridge/shared/json.ts";

const storageKey = "__velkrin_studio_auth_pending__";
/** The window gives up on an attempt after 30 seconds. */
const lifetimeMs = 45_000;

/** Carries a sign-in attempt over the reloads that follow it. */
export interface PendingSignIn {
  nonce: string;
  homeRedirects: number;
  startedAt: number;
}

export function readMarker(): PendingSignIn | undefined {
  const stored: Partial<PendingSignIn> = Object(
    parseJson(sessionStorage.getItem(storageKey) ?? ""),
  );
  const { nonce, homeRedirects = 0, startedAt = 0 } = stored;
  if (nonce && Date.now() - startedAt <= lifetimeMs) return { nonce, homeRedirects, startedAt };
  removeMarker();
  return undefined;
}

export function writeMarker(marker: PendingSignIn): void {
  sessionStorage.setItem(storageKey, JSON.stringify(marker));
}

export function removeMarker(): void {
  sessionStorage.removeItem(storageKey);
}
