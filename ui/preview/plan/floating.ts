import { clamp } from "#bridge/shared/clamp.ts";

const windowMargin = 8;

export const floatingWidth = 288;
export const floatingLook =
  "fixed z-50 rounded-3 border border-line-2 bg-raised p-3 shadow-menu outline-none";

export interface Place {
  left: number;
  top: number;
}

/** The elements of the plan panel that its floating parts follow. */
export interface PlanElements {
  /** Holds the rendered plan. */
  root: HTMLElement;
  scrollArea: HTMLElement;
}

/** The nearest place at which a floating box of this height is inside the window. */
export function keepInWindow({ left, top }: Place, height: number): Place {
  const within = (value: number, room: number) =>
    clamp(value, windowMargin, Math.max(windowMargin, room - windowMargin));
  return { left: within(left, innerWidth - floatingWidth), top: within(top, innerHeight - height) };
}
