import { whenParsed } from "../dom.ts";
import { postToPanel } from "../panel.ts";

export const overlayTag = "vite-error-overlay";

/** Astro puts an element of the same name, but with other parts, in the place of Vite's. */
const parts = {
  message: [".message", "#message-content"],
  file: [".file", "#code h2"],
  frame: [".frame", "#code-content", "#stack-content"],
};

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
  const read = (selectors: string[]) => {
    const found = selectors.flatMap(
      (selector) => overlay.shadowRoot?.querySelector<HTMLElement>(selector) ?? [],
    );
    const part = found.find(({ textContent }) => textContent.trim() !== "") ?? found[0];
    // Astro shortens the path, and has all of it as the title.
    return part && (part.title || part.textContent);
  };
  const [message, file, frame] = [read(parts.message), read(parts.file), read(parts.frame)];
  if (message === undefined || file === undefined || frame === undefined)
    console.error("Could not report vite error overlay", overlay);
  else {
    postToPanel({ type: "build-error-report", payload: { message, file, frame } });
    // The panel shows the same error, with what to do about it.
    (overlay as HTMLElement).style.setProperty("display", "none", "important");
  }
}
