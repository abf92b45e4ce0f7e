import type { RecordedAction } from "./records.ts";

/**
 * Merges the keystrokes in one field with the click into it, a double click with its first click, and
 * repeated navigations and notes.
 */
export function collapseActions(log: readonly RecordedAction[]): RecordedAction[] {
  const actions: RecordedAction[] = [];
  for (const action of log) {
    const last = actions.at(-1);
    if (action.kind === "navigate" && last?.kind === "navigate" && last.path === action.path)
      continue;
    if (action.kind === "skipped" && last?.kind === "skipped" && last.what === action.what)
      continue;
    if (last && replaces(action, last)) actions.pop();
    actions.push(action);
  }
  return actions;
}

function replaces(action: RecordedAction, last: RecordedAction): boolean {
  // Some editors take keys only after a click.
  const fillsClicked = last.kind === "click" && !last.position && !("byKeys" in action);
  const continuesLast =
    (action.kind === "dblclick" && last.kind === "click") ||
    (action.kind === "fill" && (last.kind === "fill" || fillsClicked));
  return continuesLast && JSON.stringify(action.locator) === JSON.stringify(last.locator);
}
