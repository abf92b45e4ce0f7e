/// <reference lib="dom" />
import type { PageNotice } from "./settings.ts";

const framePollMs = 1_000;

/** Reports focus and size of the window, as far as the page can see them. */
export function followWindow(notify: (notice: PageNotice) => void): void {
  let hadFocus = false;
  let poll: ReturnType<typeof setInterval> | undefined;
  const check = () => {
    const hasFocus = document.hasFocus();
    if (hasFocus !== hadFocus) notify({ type: "focus", hasFocus });
    hadFocus = hasFocus;
    // While a frame has the focus, this document receives nothing of the window losing it.
    clearInterval(poll);
    if (hasFocus && document.activeElement instanceof HTMLIFrameElement)
      poll = setInterval(check, framePollMs);
  };
  addEventListener("focus", check);
  // The next owner of the focus is known only after this event.
  addEventListener("blur", () => setTimeout(check));
  addEventListener("DOMContentLoaded", check);

  const resized = () => notify({ type: "resize" });
  addEventListener("resize", resized);
  document.addEventListener("visibilitychange", resized);
}
