import { postToPanel } from "../panel.ts";

/**
 * An open box of the browser stops the whole page, and the panel would take that for an endless loop.
 * A message to its window would leave only when the box is closed; one through a port leaves at once.
 */
export function reportMessageBoxes(): void {
  const { port1, port2 } = new MessageChannel();
  postToPanel({ type: "morvint-page-connects", port: port2 }, [port2]);
  const reporting = new WeakSet();
  const reportBoxesOf = (target: Window | null) => {
    for (const name of ["alert", "confirm", "prompt", "print"] as const) {
      const open = target?.[name] as (...texts: unknown[]) => unknown;
      if (!target || reporting.has(open)) continue;
      const openAndReport = (...texts: unknown[]) => {
        port1.postMessage("asks");
        try {
          return open.apply(target, texts);
        } finally {
          postToPanel({ type: "morvint-page-responds" });
        }
      };
      reporting.add(openAndReport);
      Object.assign(target, { [name]: openAndReport });
    }
  };
  reportBoxesOf(window);

  // A receipt is often written into an empty window or frame, and printed from there.
  const reportFrom = <Target extends Window | null>(target: Target): Target => {
    try {
      reportBoxesOf(target);
    } catch {
      // It shows another site, whose boxes do not stop this page.
    }
    return target;
  };
  const openWindow = window.open;
  window.open = (...options) => reportFrom(openWindow.apply(window, options));
  const frame = HTMLIFrameElement.prototype;
  const { get } = Object.getOwnPropertyDescriptor(frame, "contentWindow")!;
  Object.defineProperty(frame, "contentWindow", {
    configurable: true,
    enumerable: true,
    get(this: HTMLIFrameElement) {
      return reportFrom(get!.call(this) as Window | null);
    },
  });
}
