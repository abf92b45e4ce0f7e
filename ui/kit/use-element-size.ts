import { useCallback, useState } from "react";

/** Follows one measure of the element that gets the returned ref; 0 until it was measured. */
export function useElementSize(measure: "clientWidth" | "clientHeight") {
  const [size, setSize] = useState(0);
  const ref = useCallback(
    (element: Element | null) => {
      if (!element) return undefined;
      const update = () => setSize(element[measure]);
      // What the observer tells would show only in the second picture.
      update();
      const observer = new ResizeObserver(update);
      observer.observe(element);
      return () => observer.disconnect();
    },
    [measure],
  );
  return [size, ref] as const;
}
