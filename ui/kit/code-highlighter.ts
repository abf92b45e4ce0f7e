export interface CodeToken {
  content: string;
  /** A colour of the theme; plain text has none. */
  color?: string;
}

export interface HighlightRequest {
  id: number;
  code: string;
  language: string;
}

export interface HighlightResult {
  id: number;
  lines: CodeToken[][] | null;
}

const waiting = new Map<number, (lines: HighlightResult["lines"]) => void>();
let lastId = 0;
let worker: Worker | undefined;

/** Grammars take a page's thread for hundreds of milliseconds, so they run in a worker. */
function startWorker(): Worker {
  const started = new Worker(new URL("./code-highlighter.worker.ts", import.meta.url), {
    type: "module",
  });
  started.addEventListener("message", ({ data }: MessageEvent<HighlightResult>) => {
    waiting.get(data.id)?.(data.lines);
    waiting.delete(data.id);
  });
  return started;
}

/** The code's lines as coloured pieces, or null for a language without a grammar. */
export function highlightCode(code: string, language: string): Promise<HighlightResult["lines"]> {
  const request: HighlightRequest = { id: ++lastId, code, language };
  (worker ??= startWorker()).postMessage(request, []);
  return new Promise((resolve) => waiting.set(request.id, resolve));
}
