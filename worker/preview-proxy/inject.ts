import { randomUUID } from "node:crypto";
import type { ResourceName, Resources } from "./resources.ts";

interface InjectedScript {
  name: ResourceName;
  /** Printed on the page's console in place of a script that could not be read. */
  whenMissing: string;
  missingLevel?: "error";
  tokenAttribute?: string;
  /** The build of an older app brings this one along. */
  isInLegacyPage?: true;
}

const scripts: InjectedScript[] = [
  { name: "stacktrace.js", whenMissing: "stacktrace.js was not injected.", isInLegacyPage: true },
  {
    name: "velkrin-studio-shim.js",
    whenMissing: "velkrin-studio shim was not injected.",
    isInLegacyPage: true,
  },
  {
    name: "velkrin-studio-component-selector-client.js",
    whenMissing: "velkrin-studio component selector client was not injected.",
  },
  {
    name: "velkrin-studio-recorder-client.js",
    whenMissing: "velkrin-studio recorder client was not injected.",
    tokenAttribute: "data-velkrin-studio-recorder-token",
  },
  {
    name: "velkrin-studio-auth-bootstrap.js",
    whenMissing: "velkrin-studio auth bootstrap was not injected.",
    tokenAttribute: "data-velkrin-studio-auth-token",
  },
  {
    name: "html-to-image.js",
    whenMissing: "html-to-image was not injected - library not loaded.",
    missingLevel: "error",
  },
  {
    name: "velkrin-studio-screenshot-client.js",
    whenMissing: "velkrin-studio screenshot client was not injected.",
  },
  {
    name: "velkrin-studio-visual-editor-client.js",
    whenMissing: "velkrin-studio visual editor client was not injected.",
  },
  { name: "velkrin_studio_logs.js", whenMissing: "velkrin_studio_logs.js was not injected." },
  {
    name: "velkrin-studio-sw-register.js",
    whenMissing: "velkrin-studio-sw-register.js was not injected.",
  },
];

/**
 * Takes our elements away once they have run. An app that React renders as a whole document would find others
 * there than it expects, and give up the server's page together with its styles.
 */
const leaveNoTrace =
  "{ const last = document.currentScript; while (last.previousSibling?.nonce === last.nonce) last.previousSibling.remove(); last.remove(); }";

/** Many pages leave out their head. With anything before its doctype, a page shows as in old browsers. */
const places = [/<head(?=[\s>])[^>]*>/i, /<html(?=[\s>])[^>]*>/i, /<!doctype[^>]*>/i];

export interface Injector {
  /** The scripts carry it, for apps that allow scripts only by name. */
  nonce: string;
  /** Puts the page scripts in front of all scripts of a document, which has a character for each byte. */
  injectHTML(html: string): string;
}

export function createInjector(
  resources: Resources,
  token: string,
  log: (line: string) => void,
): Injector {
  const nonce = randomUUID();
  const element = ({ name, whenMissing, missingLevel, tokenAttribute }: InjectedScript) => {
    const text = resources.get(name);
    const notice = JSON.stringify(`[proxy-worker] ${whenMissing}`);
    if (!text)
      return `<script nonce="${nonce}">console.${missingLevel ?? "warn"}(${notice});</script>`;
    const attribute = tokenAttribute ? ` ${tokenAttribute}="${escapeAttribute(token)}"` : "";
    return `<script nonce="${nonce}"${attribute}>${text}</script>`;
  };
  const elementsOf = (chosen: InjectedScript[]) => {
    const elements = chosen.map(element).join("");
    const last = `<script nonce="${nonce}">${leaveNoTrace}</script>`;
    return Buffer.from(elements + last).toString("latin1");
  };
  const forAnyPage = elementsOf(scripts);
  const forLegacyPage = elementsOf(scripts.filter((script) => !script.isInLegacyPage));

  const injectHTML = (html: string): string => {
    const isLegacy = html.includes("window-error") && html.includes("unhandled-rejection");
    const elements = isLegacy ? forLegacyPage : forAnyPage;
    log(
      resources.has("html-to-image.js")
        ? "html-to-image script injected into HTML."
        : "WARNING: html-to-image not injected!",
    );
    // A comment or a script may speak of these tags, and would end with the first of our scripts.
    const searched = html.replace(/<!--[^]*?-->|<script[\s>][^]*?<\/script/gi, (text) =>
      " ".repeat(text.length),
    );
    const place = places.map((tag) => tag.exec(searched)).find((found) => found !== null);
    if (!place) {
      log("Warning: <head> tag not found – scripts prepended.");
      return elements + html;
    }
    // Sliced, since `replace` would give a "$&" in a script a meaning.
    const end = place.index + place[0].length;
    return html.slice(0, end) + elements + html.slice(end);
  };
  return { nonce, injectHTML };
}

function escapeAttribute(text: string): string {
  return text
    .replaceAll("&", "&amp;")
    .replaceAll('"', "&quot;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;");
}
