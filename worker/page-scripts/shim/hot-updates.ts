import { postToPanel } from "../panel.ts";
import { overlayTag } from "./error-overlay.ts";

/** The server's word on a module that does not compile may come after that of Vite's client. */
const overlayDelayMs = 1_000;

/**
 * What changes between the loading of a module and the connection never reaches the page. The
 * application hears of it within this time, and loads a page anew that has told nothing yet.
 */
const afterConnectionMs = 2_000;

let hasFailed = false;
let isCurrent: Promise<unknown> = Promise.resolve();

/** What an error has left behind may outlast an update, so the next one loads the page anew. */
export function noteFailure(): void {
  hasFailed = true;
  postToPanel({ type: "morvint-page-needs-reload" });
}

/**
 * Vite's client brings updates into the page as it is, so that it keeps its state. How that went it
 * tells only the console.
 */
export function reportHotUpdates(): void {
  for (const level of ["debug", "log", "error"] as const) {
    const original = console[level].bind(console);
    console[level] = (...args: unknown[]) => {
      if (typeof args[0] === "string" && /^\[(?:vite|hmr)\]/.test(args[0]))
        follow(args.filter((arg) => typeof arg === "string").join(" "));
      original(...args);
    };
  }
}

function follow(line: string): void {
  const isConnected = line.startsWith("[vite] connected.");
  if (isConnected) isCurrent = new Promise((resolve) => setTimeout(resolve, afterConnectionMs));
  if (isConnected || /^\[vite\] (?:css )?hot updated:/.test(line)) {
    void isCurrent.then(() => {
      if (!hasFailed && !hasOverlay()) postToPanel({ type: "morvint-page-takes-updates" });
    });
  } else if (line.includes("Failed to reload")) {
    // A module that throws takes no further update. One that does not compile takes its repair.
    setTimeout(() => hasOverlay() || location.reload(), overlayDelayMs);
  }
}

const hasOverlay = () => document.querySelector(overlayTag) !== null;
