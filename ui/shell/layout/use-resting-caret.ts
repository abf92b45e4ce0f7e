import { useEffect } from "react";

const restsAfterMs = 5_000;

/** Lets the caret blink only while it is used: each blink costs a frame, also at night. */
export function useRestingCaret(): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Not on the page: every element in it would get its style anew.
    const setAnimation = (field: Element | null, animation: "auto" | "manual") => {
      if (field instanceof HTMLElement && field !== document.body)
        field.style.setProperty("caret-animation", animation);
    };
    const blink = () => {
      const field = document.activeElement;
      clearTimeout(timer);
      setAnimation(field, "auto");
      timer = setTimeout(() => setAnimation(field, "manual"), restsAfterMs);
    };
    document.addEventListener("selectionchange", blink);
    return () => {
      document.removeEventListener("selectionchange", blink);
      clearTimeout(timer);
    };
  }, []);
}
