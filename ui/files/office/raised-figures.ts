import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { raiseText } from "#bridge/shared/office/raised-text.ts";

/**
 * Programs copy a text also as a page, and only that tells that a figure is raised: 1250 with the note 1 would be 12501.
 * Raises it in both.
 */
export function raiseFigures(text: string, page: Document): string {
  let raisedText = text;
  for (const sign of page.querySelectorAll("sup, [style*=super]")) {
    if (!page.contains(sign)) continue;
    const before = page.createRange();
    before.setStart(page.body, 0);
    before.setEndBefore(sign);
    const words = Array.from(before.toString().replaceAll(/\s/g, "").slice(-20), escapeRegExp);
    const place = new RegExp(`(${words.join("\\s*") || "^"}\\s*)${escapeRegExp(sign.textContent)}`);
    const raised = raiseText(sign.textContent);
    raisedText = raisedText.replace(place, (_all, start: string) => start + raised);
    sign.textContent = raised;
  }
  return raisedText;
}
