import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ownRequest, pictureFileTimeoutMs } from "#bridge/shared/preview-page/own-request.ts";

const libraries = {
  "html-to-image.js": "html-to-image/dist/html-to-image.js",
  "stacktrace.js": "stacktrace-js/dist/stacktrace.min.js",
} as const;

const pageScripts = [
  "velkrin-studio-shim.js",
  "velkrin-studio-component-selector-client.js",
  "velkrin-studio-recorder-client.js",
  "velkrin-studio-auth-bootstrap.js",
  "velkrin-studio-screenshot-client.js",
  "velkrin-studio-visual-editor-client.js",
  "velkrin_studio_logs.js",
  "velkrin-studio-sw.js",
  "velkrin-studio-sw-register.js",
] as const;

/** Inside a page, a library's comment would be taken for the source map of the whole page. */
const sourceMapComment = /^\/\/# sourceMappingURL=.*$/m;

/**
 * Writes a copy of the page as XML, which knows neither an attribute such as "@click" nor each character
 * that a page may show. One of them would fail the whole picture. The browser lays out in 64ths of a pixel,
 * but tells them rounded: boxes that fill a line together would no longer have room in it.
 */
const tidySerializer = String.raw`class {
  serializeToString(tree) {
    for (const element of tree.querySelectorAll("*"))
      for (const { name, namespaceURI } of [...element.attributes])
        if (!namespaceURI && !/^[a-z_][\w.-]*$/i.test(name)) element.removeAttribute(name);
    const text = new globalThis.XMLSerializer().serializeToString(tree);
    const exact = (length) => Math.round(parseFloat(length) * 64) / 64 + "px";
    return text
      .replace(/<\w[^<>]*>/g, (tag) => tag.replace(/(?<!font-size: )\b[1-9]\d*\.\d\d+px/g, exact))
      .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g, "")
      .toWellFormed();
  }
}`;

/**
 * Marks the requests of the library that draws the page's picture as ours, and what it prints: neither
 * is the app's. Each request that takes too long ends, or the library would wait for ever. It also fails
 * at a canvas or video that it cannot read, so it gets to know none: our own script copies them. It also
 * compares the names of classes, and those of an app's own elements may be empty. What it asks about styles
 * goes to our own script, which answers in fewer words.
 */
const asOwn = (library: string) =>
  `((fetch, console, XMLSerializer, HTMLCanvasElement, HTMLVideoElement, window) => {${library}
})((url, init) => globalThis.fetch(url, {
  ...init,
  ...${JSON.stringify(ownRequest)},
  signal: AbortSignal.timeout(${pictureFileTimeoutMs}),
}), {
  warn: (...line) => globalThis.console.warn("[velkrinStudio-screenshot]", ...line),
  error: (...line) => globalThis.console.error("[velkrinStudio-screenshot]", ...line),
}, ${tidySerializer}, class MorvintNoCanvas {}, class MorvintNoVideo {}, {
  location,
  getComputedStyle: (...asked) => htmlToImage.readStyle(...asked),
});`;

export type ResourceName = keyof typeof libraries | (typeof pageScripts)[number];

/** The text of each script that could be read. The proxy works without the others. */
export type Resources = ReadonlyMap<ResourceName, string>;

export function readResources(pageScriptsFolder: string, log: (line: string) => void): Resources {
  const resources = new Map<ResourceName, string>();
  const read = (name: ResourceName, locate: () => string) => {
    try {
      const path = locate();
      const text = readFileSync(path, "utf8").replace(sourceMapComment, "");
      if (text) resources.set(name, name === "html-to-image.js" ? asOwn(text) : text);
      log(name === "html-to-image.js" ? `${name} loaded from: ${path}` : `${name} loaded.`);
    } catch (error) {
      log(`Failed to read ${name}: ${errorMessage(error)}`);
    }
  };
  const { resolve } = createRequire(import.meta.url);
  for (const name of ["html-to-image.js", "stacktrace.js"] as const)
    read(name, () => resolve(libraries[name]));
  for (const name of pageScripts) read(name, () => join(pageScriptsFolder, name));
  return resources;
}
