/// <reference lib="dom" />

interface ScriptSetting {
  get(page: object, answer: (found: { setting: "allow" | "block" }) => void): void;
}
declare const chrome: { contentSettings?: { javascript: ScriptSetting } } | undefined;

/**
 * The browser's PDF reader asks whether a document may run scripts. Their message boxes would cover the
 * whole window, one after the other, and at the first click anywhere they could send on what the document
 * holds. Without them it sends no form either. Its fields can still be filled in.
 */
export function refusePdfScripts(): void {
  const setting = typeof chrome === "object" && chrome.contentSettings?.javascript;
  if (setting) setting.get = (_page, answer) => answer({ setting: "block" });
}
