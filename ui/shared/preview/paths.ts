import { isSameOrigin, type PreviewIframeState } from "./frame/state.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

type PathValidation =
  | { type: "empty" }
  | { type: "invalid"; message: Phrase }
  | { type: "valid"; path: string };

const placeholderOrigin = "http://preview.invalid";

/** Accepts only what stays inside the app. */
export function validatePreviewPath(input: string): PathValidation {
  const text = input.trim();
  if (!text) return { type: "empty" };
  const url = URL.parse(text.startsWith("/") ? text : `/${text}`, placeholderOrigin);
  const path = previewPathForUrl(url?.href);
  const leavesApp =
    /^\/\/|\\|^[a-z][\d+.a-z-]*:/i.test(text) ||
    url?.origin !== placeholderOrigin ||
    // "/.//host" becomes "//host", which names another origin when it is resolved again.
    path.startsWith("//");
  return leavesApp
    ? { type: "invalid", message: phrase("home:shared.preview.enterRelativePreviewPath") }
    : { type: "valid", path };
}

/** Path, query and fragment. */
export function previewPathForUrl(text: string | null | undefined): string {
  const url = URL.parse(text ?? "");
  return (url && url.pathname + url.search + url.hash) || "/";
}

/** "/הצגות" in place of "/%D7%94...", as browsers show it. What would mean something else stays encoded. */
export function readablePath(path: string): string {
  return path.replaceAll(/(?:%[89a-f][\da-f])+/gi, (encoded) => {
    try {
      const text = decodeURIComponent(encoded);
      return /[^\p{L}\p{M}\p{N}]/u.test(text) ? encoded : text;
    } catch {
      return encoded;
    }
  });
}

function inAppPathForUrl(url: string | null, appUrl: string): string | undefined {
  return url && isSameOrigin(url, appUrl) ? previewPathForUrl(url) : undefined;
}

/** A test can't assume that a page to which the app went by itself opens when it is asked for. */
export function recordingStartPath(
  { currentUrl, currentUrlSource }: Pick<PreviewIframeState, "currentUrl" | "currentUrlSource">,
  appUrl: string | undefined,
): string | undefined {
  const isChosen = appUrl && currentUrlSource === "velkrin-studio";
  return isChosen ? inAppPathForUrl(currentUrl, appUrl) : undefined;
}
