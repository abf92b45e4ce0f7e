import type {
  ClickPlace,
  RecordedAction,
  RecorderLocator,
} from "#bridge/shared/recorder/records.ts";
import {
  interactiveAround,
  isContentEditable,
  isEditable,
  isInputOfType,
  resolveControl,
  retarget,
} from "./elements.ts";
import { elementInTheMiddle, type Point } from "./hit-test.ts";
import { labelLocator, selectorFor } from "./locator.ts";

/** Nobody hits the middle of an icon exactly. */
const middleRadius = 10;

/** An element that was used, with the locators that were valid before the app reacted. */
export interface Aim extends ClickPlace {
  element: Element;
  /** What the pointer was on: the element, or something in it. */
  target: Element;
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
  // Many checkboxes and some buttons are covered by what their label draws.
  const isCovered = at && !isHitInTheMiddle(control);
  const element = isCovered ? retarget(target) : control;
  const locator = selectorFor(element);
  const label = isCovered && locator.kind === "css" ? control.closest("label") : null;
  const byLabel = label && labelLocator(control);
  const aim = byLabel ? { element: label, locator: byLabel } : { element, locator };
  const position = at && aim.element.contains(target) ? positionIn(aim.element, at) : undefined;
  return { ...aim, target, ...(position && { position }) };
}

/** Playwright clicks in the middle. A place is needed where that would do or hit something else. */
function positionIn(element: Element, at: Point): Point | undefined {
  const { left, top, width, height } = element.getBoundingClientRect();
  const distance = Math.hypot(at.x - left - width / 2, at.y - top - height / 2);
  const isFree = distance < middleRadius ? !isExact(element) : !isSurface(element);
  if (isFree && isHitInTheMiddle(element)) return undefined;
  const x = Math.round(at.x - left - element.clientLeft);
  const y = Math.round(at.y - top - element.clientTop);
  return x >= 0 && y >= 0 ? { x, y } : undefined;
}

/** In a text that is edited, the caret goes to the place of the click. */
const isExact = (element: Element): boolean =>
  element.localName === "canvas" || (isContentEditable(element) && element.textContent !== "");

/** Where the place may decide, too: on a map, a track, or an empty part of a calendar. */
export function isSurface(element: Element): boolean {
  const hasText = [...element.childNodes].some((node) => node instanceof Text && node.data.trim());
  return isExact(element) || (!hasText && !isEditable(element) && !interactiveAround(element));
}

function isHitInTheMiddle(element: Element): boolean {
  const hit = elementInTheMiddle(element);
  // The text of a web component belongs to the component, and not to what draws it.
  if (hit?.shadowRoot?.contains(element)) return true;
  return (
    hit !== undefined &&
    element.contains(hit) &&
    interactiveAround(hit) === interactiveAround(element)
  );
}
