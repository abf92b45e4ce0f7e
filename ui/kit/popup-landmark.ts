import { useKitTexts } from "./texts.ts";

/**
 * Props for the element around a popup. Popups are rendered at the end of the body, outside every
 * landmark of the page, so they need one of their own for screen readers to find them.
 */
export function usePopupLandmark(kind: "menu" | "options" | "tooltip") {
  return { role: "region", "aria-label": useKitTexts()[kind] } as const;
}
