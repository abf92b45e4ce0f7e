import { ownRequest } from "#bridge/shared/preview-page/own-request.ts";
import { afterSecond, messageOf, textOf } from "../dom.ts";
import { stringifyArgs } from "../logs/stringify.ts";
import { postToPanel } from "../panel.ts";
import { noteFailure } from "./hot-updates.ts";

/** The stacktrace-js library, which the proxy injects first if it could read it. */
declare const StackTrace:
  | {
      fromError(
        error: Error,
        options: {
          ajax: typeof fetchText;
          atob: typeof decodeBase64;
          filter(frame: StackFrame): boolean;
        },
      ): Promise<StackFrame[]>;
    }
  | undefined;

interface StackFrame {
  functionName?: string;
  toString(): string;
}

type SourceType = "window-error" | "unhandled-rejection";

const improperErrorStacks: Record<SourceType, string> = {
  "window-error": "<no stack available - an improper error was thrown>",
  "unhandled-rejection": "<no stack available - an improper error was thrown (promise)>",
};

export function reportErrors(): void {
  window.addEventListener("error", (event) => {
    // Nothing has failed: the page is measured again for its next picture.
    if (/^ResizeObserver loop\b/.test(event.message)) return;
    const isWithheld = event.error === null && event.message === "Script error.";
    void report(
      "window-error",
      event.error ?? event.message,
      isWithheld ? foreignStack() : undefined,
    );
  });
  window.addEventListener("unhandledrejection", (event) => {
    void report("unhandled-rejection", event.reason);
  });
}

/** After this long without the source's places, the console gets the error as the browser tells it. */
const patienceMs = 500;

/**
 * For each report the panel draws its banner anew. A page that fails in a loop would stall the window, also after
 * each start.
 */
const mostReportsInSecond = 10;
let reports = 0;

async function report(
  type: SourceType,
  thrown: unknown,
  stackOfNoError = improperErrorStacks[type],
): Promise<void> {
  if (thrown instanceof Error) noteFailure();
  if (reports++ === 0) afterSecond(() => (reports = 0));
  if (reports > mostReportsInSecond) return;
  if (!(thrown instanceof Error)) {
    postToPanel({ type, payload: { message: describe(thrown), stack: stackOfNoError } });
    return;
  }
  const message = messageOf(thrown);
  if (typeof StackTrace === "undefined") {
    console.error("[vite-dev-plugin] StackTrace object not found.");
    const stack = thrown.stack ?? "<no stack available - the stack mapper is missing>";
    postToPanel({ type, payload: { message, stack } });
    return;
  }
  const tell = () => {
    const text = `Uncaught ${thrown.name}: ${message}`;
    const timestamp = new Date().toISOString();
    postToPanel({ type: "console-log", level: "error", args: [text], timestamp });
  };
  const late = setTimeout(tell, patienceMs);
  let stack: string;
  try {
    // The library guesses the names from the lines above, and takes those of other functions.
    const names: StackFrame["functionName"][] = [];
    const filter = ({ functionName }: StackFrame) => names.push(functionName) > 0;
    const options = { ajax: fetchText, atob: decodeBase64, filter };
    const frames = await StackTrace.fromError(thrown, options);
    stack = frames
      .map((frame, index) => Object.assign(frame, { functionName: names[index] }).toString())
      .join("\n");
  } catch (failure) {
    console.error("[vite-dev-plugin] Error during stacktrace sourcemapping:", failure);
    const raw = thrown.stack ? `--- Raw Stack ---\n${thrown.stack}` : "<no raw stack available>";
    stack = `Sourcemapping failed: ${messageOf(failure)}\n${raw}`;
  }
  clearTimeout(late);
  postToPanel({
    type: "iframe-sourcemapped-error",
    payload: { message, stack, originalSourceType: type },
  });
}

/** Of an error in a script from another origin, such as a map or a font, the browser gives no details. */
function foreignStack(): string {
  const scripts = [...document.scripts].flatMap(({ src }) => URL.parse(src) ?? []);
  const foreign = scripts.filter(({ origin }) => origin !== location.origin);
  return `<a script from another site has failed, and the browser does not say why: ${foreign.join(", ")}>`;
}

/** Services and their libraries often throw plain records, of which `String` tells nothing. */
function describe(thrown: unknown): string {
  const text = textOf(thrown);
  if (text !== "[object Object]") return text;
  return stringifyArgs([thrown]).join("").replaceAll(/\n */g, " ");
}

/**
 * Loads a script or its source map for the library. A development server answers for a missing map
 * with the app's page; given that, the library never settles and causes an error of its own.
 */
async function fetchText(url: string): Promise<string> {
  const response = await fetch(url, ownRequest);
  const text = await response.text();
  const isPageForMap = /\.map($|\?)/.test(url) && text.trimStart().startsWith("<");
  if (!response.ok || isPageForMap) throw new Error(`Could not load ${url}`);
  return text;
}

/** For source maps within a script. Their names of files are in UTF-8, which `atob` does not read. */
const decodeBase64 = (base64: string) =>
  new TextDecoder().decode(Uint8Array.from(atob(base64), (char) => char.charCodeAt(0)));
