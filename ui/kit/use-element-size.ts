import { useCallback, useState } from "react";

/** Follows one measure of the element that gets the returned ref; 0 until it was measured. */
export function useElementSize(measure: "clientWidth" | "clientHeight") {
  const [size, setSize] = useState(0);
  const ref = useCallback(
    (element: Element | null) => {
      if (!element) return undefined;
      const observer = new ResizeObserver(() => setSize(element[measure]));
      observer.observe(element);
      return () => observer.disconnect();
    },
    [measure],
  );
  return [size, ref] as const;
}
