import type {
  ClickPlace,
  RecordedAction,
  RecorderLocator,
} from "#bridge/shared/recorder/records.ts";
import {
  interactiveAround,
  isInputOfType,
  isToggle,
  resolveControl,
  retarget,
} from "./elements.ts";
import { elementInTheMiddle, type Point } from "./hit-test.ts";
import { selectorFor } from "./locator.ts";

/** An element that was used, with the locators that were valid before the app reacted. */
export interface Aim extends ClickPlace {
  element: Element;
  /** What has to be hovered first. */
  hover?: RecorderLocator | undefined;
  /** What has to be scrolled before that. */
  scroll?: Extract<RecordedAction, { kind: "scroll" }> | undefined;
}

/** The element that a click on `target` concerns. */
export const aimedAt = (target: Element): Element => resolveControl(target) ?? retarget(target);

/** What a replay has to click. Nothing for the controls that are recorded by their change. */
export function aimOfClick(target: Element, at: Point | undefined): Aim | undefined {
  const control = aimedAt(target);
  if (control.matches("select") || isInputOfType(control, "range", "color", "file"))
    return undefined;
  // Many checkboxes are covered by what their label draws.
  const element =
    at && isToggle(control) && !isHitInTheMiddle(control) ? retarget(target) : control;
  const position = at && element.contains(target) ? positionIn(element, at) : undefined;
  return { element, locator: selectorFor(element), ...(position && { position }) };
}

/** Playwright clicks in the middle. A place is needed where that would hit something else. */
function positionIn(element: Element, at: Point): Point | undefined {
  if (element.localName !== "canvas" && isHitInTheMiddle(element)) return undefined;
  const { left, top } = element.getBoundingClientRect();
  const x = Math.round(at.x - left - element.clientLeft);
  const y = Math.round(at.y - top - element.clientTop);
  return x >= 0 && y >= 0 ? { x, y } : undefined;
}

function isHitInTheMiddle(element: Element): boolean {
  const hit = elementInTheMiddle(element);
  return (
    hit !== undefined &&
    element.contains(hit) &&
    interactiveAround(hit) === interactiveAround(element)
  );
}
