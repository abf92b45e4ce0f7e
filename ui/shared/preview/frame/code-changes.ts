const keyOf = (appId: number) => `app-changed:${appId}`;

export const noteCodeChange = (appId: number): void =>
  localStorage.setItem(keyOf(appId), `${Date.now()}`);

/** The time of the last change, also of one before the window was opened; 0 without any. */
export const codeChangedAt = (appId: number): number =>
  Number(localStorage.getItem(keyOf(appId)) ?? 0);
