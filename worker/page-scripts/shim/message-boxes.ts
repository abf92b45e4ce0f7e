import { postToPanel } from "../panel.ts";

/**
 * An open box of the browser stops the whole page, and the panel would take that for an endless loop.
 * A message to its window would leave only when the box is closed; one through a port leaves at once.
 */
export function reportMessageBoxes(): void {
  const { port1, port2 } = new MessageChannel();
  postToPanel({ type: "morvint-page-connects", port: port2 }, [port2]);
  for (const name of ["alert", "confirm", "prompt", "print"] as const) {
    const open = window[name] as (...texts: unknown[]) => unknown;
    const openAndReport = (...texts: unknown[]) => {
      port1.postMessage("asks");
      try {
        return open.apply(window, texts);
      } finally {
        postToPanel({ type: "morvint-page-responds" });
      }
    };
    Object.assign(window, { [name]: openAndReport });
  }
}
