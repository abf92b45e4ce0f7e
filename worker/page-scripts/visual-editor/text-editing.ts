import { usesOf } from "../dom.ts";
import { postToPanel } from "../panel.ts";

/** The text of one component at a time is editable. */
let editing: {
  componentId: string;
  element: HTMLElement;
  listeners: AbortController;
  isChanged: boolean;
} | null = null;

export function editedElement(componentId: string): HTMLElement | null {
  return editing?.componentId === componentId ? editing.element : null;
}

export function startTextEditing(componentId: string, element: HTMLElement): void {
  const current = { componentId, element, listeners: new AbortController(), isChanged: false };
  editing = current;
  // Pasted markup could not be written to the source.
  element.contentEditable = "plaintext-only";
  // Whoever picks a component for a prompt may be writing that by now.
  if (document.hasFocus()) {
    element.focus();
    getSelection()?.selectAllChildren(element);
  }
  const { signal } = current.listeners;
  const reportText = () => {
    current.isChanged = true;
    const text = readText(element);
    const others = usesOf(element).filter((use) => use !== element);
    showText(others, text);
    postToPanel({ type: "velkrin-studio-text-updated", componentId, text });
  };
  element.addEventListener("input", reportText, { signal });
  element.addEventListener("click", (event) => event.stopPropagation(), { signal });
  element.addEventListener("keydown", onKeyDown, { signal });
}

/** A button takes its keys for clicks, and a menu opens with them. */
function onKeyDown(event: KeyboardEvent): void {
  event.stopPropagation();
  // With an input method, a blank chooses the word.
  if (event.key !== " " || event.isComposing) return;
  event.preventDefault();
  document.execCommand("insertText", false, " ");
}

export function endTextEditing(): void {
  if (!editing) return;
  const { componentId, element, listeners, isChanged } = editing;
  editing = null;
  listeners.abort();
  const text = readText(element);
  element.removeAttribute("contenteditable");
  // Else the page would join the lines until the text is saved. React goes on with its own nodes.
  if (isChanged && text.includes("\n")) element.style.whiteSpace = "pre-line";
  // Text that stays marked looks as if it were still picked.
  const selection = getSelection();
  if (element.contains(selection?.anchorNode ?? null)) selection?.removeAllRanges();
  postToPanel({ type: "velkrin-studio-text-finalized", componentId, text });
}

/**
 * A single text changes in place: icons beside it stay, React goes on with its own nodes, and no layout
 * is computed for each of a thousand rows.
 */
export function showText(elements: HTMLElement[], text: string): void {
  const others = elements.filter((element) => {
    const single = text.includes("\n") ? undefined : findSingleText(element);
    if (single) single.data = text;
    return !single && readText(element) !== text;
  });
  for (const element of others) element.innerText = text;
}

/** Beside an icon there is often a blank of its own. */
function findSingleText(element: HTMLElement): Text | undefined {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  const [first = texts.at(-1), ...others] = texts.filter(({ data }) => data.trim());
  return others.length === 0 ? first : undefined;
}

/** The text with its line breaks, as it is written and not in the capitals that CSS gives it. */
export function readText(element: HTMLElement): string {
  const { style } = element;
  const { textTransform } = style;
  style.textTransform = "none";
  const text = element.innerText;
  style.textTransform = textTransform;
  return text;
}
