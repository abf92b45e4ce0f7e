import type { RecordedAction, RecorderLocator } from "./records.ts";

/**
 * Adds an action to those before it. A field's keystrokes become one with the click into it, a double
 * click with its two clicks, and a repeated navigation or note with the first.
 */
export function addAction(
  actions: readonly RecordedAction[],
  action: RecordedAction,
): RecordedAction[] {
  const last = actions.at(-1);
  if (action.kind === "navigate" && last?.kind === "navigate" && last.path === action.path)
    return [...actions];
  if (action.kind === "skipped" && last?.kind === "skipped" && last.what === action.what)
    return [...actions];
  if (action.kind === "dblclick") {
    const hasClicks = last?.kind === "click" && isClickOn(actions.at(-2), action.locator);
    return hasClicks ? [...actions.slice(0, -2), action] : [...actions];
  }
  const isReplaced = action.kind === "fill" && startsFill(last, action);
  return [...(isReplaced ? actions.slice(0, -1) : actions), action];
}

function startsFill(
  last: RecordedAction | undefined,
  fill: RecordedAction & { kind: "fill" },
): boolean {
  if (last?.kind === "fill") return isSame(last.locator, fill.locator);
  // Some editors take keys only after a click.
  return isClickOn(last, fill.locator) && !("position" in last) && !fill.byKeys;
}

function isClickOn(
  action: RecordedAction | undefined,
  locator: RecorderLocator,
): action is RecordedAction & { kind: "click" } {
  return action?.kind === "click" && isSame(action.locator, locator);
}

const isSame = (one: RecorderLocator, other: RecorderLocator) =>
  JSON.stringify(one) === JSON.stringify(other);
