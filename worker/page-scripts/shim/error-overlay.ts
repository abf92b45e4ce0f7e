import { whenParsed } from "../dom.ts";
import { postToPanel } from "../panel.ts";

const overlayTag = "vite-error-overlay";

/** Vite's client shows a build error by adding an element to the body. */
export function reportErrorOverlays(): void {
  whenParsed(() => {
    if (!document.body) {
      console.error("document.body does not exist - something very weird happened");
      return;
    }
    document.body.querySelectorAll(overlayTag).forEach(report);
    new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes]))
        if (node instanceof Element && node.localName === overlayTag) report(node);
    }).observe(document.body, { childList: true });
  });
}

function report(overlay: Element): void {
  console.log("Detected vite error overlay: ", overlay);
  const [message, file, frame] = [".message", ".file", ".frame"].map(
    (part) => overlay.shadowRoot?.querySelector(part)?.textContent,
  );
  if (message === undefined || file === undefined || frame === undefined)
    console.error("Could not report vite error overlay", overlay);
  else {
    postToPanel({ type: "build-error-report", payload: { message, file, frame } });
    // The panel shows the same error, with what to do about it.
    (overlay as HTMLElement).style.setProperty("display", "none", "important");
  }
}
