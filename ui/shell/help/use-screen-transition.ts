import { useLayoutEffect, useRef, useState } from "react";

/** 1 leads on to a later screen, -1 back to an earlier one. */
export type Direction = 1 | -1;

const distance = 80;
const fadeMs = 150;
const springMs = 400;
const spring = { stiffness: 400, damping: 35 };

/**
 * A dialog changes its screen in two steps: the old one slides out of sight, then the new one comes
 * in. The dialog renders the answered `shown`, and marks an element of its body with `content`.
 */
export function useScreenTransition<Screen>(screen: Screen, direction: Direction) {
  const [shown, setShown] = useState(screen);
  const content = useRef<HTMLDivElement>(null);
  const hasLeft = useRef(false);

  useLayoutEffect(() => {
    if (screen !== shown) {
      const [fade, ...others] = slide(content.current, direction, "out");
      const swap = () => {
        hasLeft.current = true;
        setShown(screen);
      };
      if (fade) fade.onfinish = swap;
      else swap();
      return () => [fade, ...others].forEach((animation) => animation?.cancel());
    }
    if (hasLeft.current) slide(content.current, direction, "in");
    hasLeft.current = false;
    return undefined;
  }, [screen, shown, direction]);

  return { shown, content };
}

/** Moves all parts of the dialog alike: head, body and buttons. */
function slide(content: Element | null, direction: Direction, way: "in" | "out"): Animation[] {
  const dialog = content?.closest("[role=dialog]");
  if (!dialog || matchMedia("(prefers-reduced-motion: reduce)").matches) return [];
  const aside = `${(way === "in" ? direction : -direction) * distance}px`;
  const opacity = way === "in" ? [0, 1] : [1, 0];
  const translate = way === "in" ? [aside, "0px"] : ["0px", aside];
  // The old screen stays away until the new one has taken its place.
  const fill = way === "in" ? "none" : "forwards";
  return Array.from(dialog.children).flatMap((part) => [
    part.animate({ opacity }, { duration: fadeMs, fill }),
    part.animate({ translate }, { duration: springMs, easing: springEasing, fill }),
  ]);
}

const steps = 30;
const springEasing = `linear(${Array.from({ length: steps + 1 }, (_, step) =>
  springAt((step / steps) * springMs),
).join()})`;

/** How far a spring has come on its way from 0 to 1. */
function springAt(ms: number): number {
  const half = spring.damping / 2;
  const pace = Math.sqrt(spring.stiffness - half ** 2);
  const phase = (pace * ms) / 1000;
  return 1 - Math.exp((-half * ms) / 1000) * (Math.cos(phase) + (half / pace) * Math.sin(phase));
}
