interface BrowserHints {
  userAgent: string;
  userAgentData?: { platform: string };
}

/** Decides which modifier commands take: Cmd there, Ctrl elsewhere. */
export function isMacPlatform(hints: BrowserHints = navigator): boolean {
  const platform = hints.userAgentData?.platform;
  return platform
    ? platform.toLowerCase().includes("mac")
    : /Mac|iPhone|iPad|iPod/.test(hints.userAgent);
}

/** True when the platform's command modifier is held. */
export function hasCommandModifier(event: { metaKey: boolean; ctrlKey: boolean }): boolean {
  return isMacPlatform() ? event.metaKey : event.ctrlKey;
}

/**
 * True where no bar of the system stands over the page, so that the page renders the window's buttons
 * itself. The host says so by an attribute: `<html data-frameless>`.
 */
export const isFramelessWindow = (): boolean => "frameless" in document.documentElement.dataset;
