import { ownRequest } from "#bridge/shared/preview-page/own-request.ts";
import { postToPanel } from "../panel.ts";
import { isPageOfVite, noteFailure } from "./hot-updates.ts";

/** What Vite's development server answers in place of a module that does not compile. */
interface BuildError {
  message: string;
  id?: string;
  frame?: string;
  loc?: { file?: string; line: number; column: number };
}

const appRequests = new Set(["fetch", "xmlhttprequest", "beacon"]);

/** By then Vite has loaded a page anew that it had told where its packages are before it made them again. */
const packagesMs = 2_000;

/**
 * A page whose modules do not compile stays empty. Vite's overlay shows the error only in a page
 * that was connected when it happened, so this reads it from the answer.
 */
export function reportFailedModules(): void {
  const onError = ({ target }: Event) => {
    if (!(target instanceof HTMLScriptElement) || target.type !== "module") return;
    noteFailure();
    void reportFailure();
  };
  // Such events do not bubble.
  window.addEventListener("error", onError, { capture: true });
}

async function reportFailure(): Promise<void> {
  if (document.querySelector("vite-error-overlay")) return;
  const requests = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
  // One of the app's own requests may have failed before, and must not be made again.
  const failed = requests.find(
    ({ responseStatus, initiatorType }) =>
      responseStatus === 500 && !appRequests.has(initiatorType),
  );
  const missing = failed ? undefined : findMissingModule(requests);
  if (missing) {
    postToPanel(missing);
    return;
  }
  const payload = failed ? await readBuildError(failed.name) : await findLostPackage(requests);
  if (payload) postToPanel({ type: "build-error-report", payload });
}

async function readBuildError(url: string) {
  const answer = await fetch(url, ownRequest).then(
    (response) => response.text(),
    () => "",
  );
  const json = /const error = (\{.*\})\s*$/m.exec(answer)?.[1];
  if (json === undefined) return undefined;
  const { message, id = "", frame = "", loc } = JSON.parse(json) as BuildError;
  const file = (loc?.file ?? id).replace(/\?.*/, "");
  return { message, file: loc ? `${file}:${loc.line}:${loc.column}` : file, frame };
}

/**
 * A file that was deleted while another one still imports it. Vite answers without a word. It also goes on looking for
 * a file in whose place another one has come, such as "List/index.tsx" for "List.tsx", until it starts again.
 */
function findMissingModule(requests: PerformanceResourceTiming[]) {
  const missing = requests.find(
    ({ responseStatus, initiatorType }) => responseStatus === 404 && initiatorType === "script",
  );
  if (!missing) return undefined;
  const url = missing.name.replace(/\?.*/, "");
  const address = decodeURI(url.replace(location.origin, ""));
  const isNamedByPage = Array.from(document.scripts).some(({ src }) => src === url);
  const mayBeMoved = isPageOfVite() && !isNamedByPage;
  const message = `Failed to load ${address}. Does the file exist? If it was moved or deleted, restart the app.`;
  return {
    type: mayBeMoved ? "morvint-page-needs-restart" : "build-error-report",
    payload: { message, file: "", frame: "" },
  } as const;
}

/** After a change of its settings, Vite may go on naming a package that it has replaced, until it starts again. */
async function findLostPackage(requests: PerformanceResourceTiming[]) {
  const lost = requests.find(
    ({ responseStatus, name }) => responseStatus === 504 && name.includes("/.vite/deps/"),
  );
  if (!lost) return undefined;
  await new Promise((resolve) => setTimeout(resolve, packagesMs));
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  if (load?.type === "reload")
    return {
      message: "The app's server has lost a package. Restart the app.",
      file: "",
      frame: "",
    };
  location.reload();
  return undefined;
}
