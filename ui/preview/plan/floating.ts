import { useLayoutEffect, useRef } from "react";
import { clamp } from "#bridge/shared/clamp.ts";

const windowMargin = 8;

export const floatingLook =
  "fixed z-50 w-[288px] rounded-3 border border-line-2 bg-raised p-3 shadow-menu outline-none";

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

/** The ref of a fixed box, which stays as near to a point of the window as it fits inside. */
export function useFloatingBox({ left, top }: Place) {
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const box = ref.current;
    if (!box) return undefined;
    const within = (wanted: number, room: number) =>
      // Rectangles are measured in the window's pixels, but styles are scaled by the page's zoom.
      `${clamp(wanted, windowMargin, Math.max(windowMargin, room - windowMargin)) / box.currentCSSZoom}px`;
    const place = () => {
      const { width, height } = box.getBoundingClientRect();
      box.style.left = within(left, innerWidth - width);
      box.style.top = within(top, innerHeight - height);
    };
    place();
    const observer = new ResizeObserver(place);
    for (const element of [box, document.documentElement]) observer.observe(element);
    return () => observer.disconnect();
  }, [left, top]);
  return ref;
}
