import { postToPanel } from "../panel.ts";

/** An open box of the browser stops the whole page, and the panel would take that for an endless loop. */
export function reportMessageBoxes(): void {
  for (const name of ["alert", "confirm", "prompt", "print"] as const) {
    const open = window[name] as (...texts: unknown[]) => unknown;
    const openAndReport = (...texts: unknown[]) => {
      postToPanel({ type: "morvint-page-asks" });
      try {
        return open.apply(window, texts);
      } finally {
        postToPanel({ type: "morvint-page-responds" });
      }
    };
    Object.assign(window, { [name]: openAndReport });
  }
}
