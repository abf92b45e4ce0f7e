import { phrase } from "#ui/base/translations/translator.ts";
import {
  discoverAstroRoutes,
  discoverFileRoutes,
  discoverNextRoutes,
  isFileRouteMarker,
} from "./file-routes.ts";

export interface PreviewRoute {
  path: string;
  label: string;
}

const frameworks = [
  { isMarker: (file: string) => /next\.config/i.test(file), discover: discoverNextRoutes },
  { isMarker: (file: string) => /^astro\.config\./i.test(file), discover: discoverAstroRoutes },
  { isMarker: isFileRouteMarker, discover: discoverFileRoutes },
];

/** The paths that the file names tell; undefined for an app that declares its routes in code. */
export function discoverFrameworkRoutes(files: readonly string[]): string[] | undefined {
  return frameworks.find(({ isMarker }) => files.some(isMarker))?.discover(files);
}

/** The files that may declare routes, the app's main component first. */
export function findRouterFiles(files: readonly string[]): string[] {
  const candidates = files.filter(
    (file) =>
      /\.[jt]sx?$/i.test(file) &&
      /(?:^|\/)routes\/|(?:(?:^|\/)(?:app|router)|routes?)\.\w+$/i.test(file),
  );
  // Not translated: a file's name.
  const main = ["src/App.tsx", "App.tsx"].find((file) => candidates.includes(file));
  return main ? [main, ...candidates.filter((file) => file !== main)] : candidates;
}

/** The value of an attribute in braces: maybe an element with attributes and functions of its own. */
const braces = Array.from({ length: 8 }).reduce<string>(
  (inner) => String.raw`\{(?:[^{}]|${inner})*\}`,
  String.raw`\{[^{}]*\}`,
);
const anyBraces = new RegExp(braces, "g");
/** Ends at the next tag, too: else each that is never closed would be read to the end of the file. */
const routeTag = new RegExp(`<Route\\b((?:[^{}<>]|${braces})*)>|</Route>`, "g");

/** A path that does not begin with a slash continues that of the element around it. */
export function parseRouterFileRoutes(source: string): string[] {
  const parents: string[] = [];
  return Array.from(source.matchAll(routeTag)).flatMap(([, attributes]) => {
    if (attributes === undefined) {
      parents.pop();
      return [];
    }
    const [, , written = ""] =
      /\bpath=(["'])(.*?)\1/.exec(attributes.replaceAll(anyBraces, "")) ?? [];
    const own = written.replace(/\/?\*$/, "");
    const parent = parents.at(-1) ?? "";
    const isWhole = own.startsWith("/") || !parent;
    const path = isWhole ? own : [parent.replace(/\/$/, ""), own].join("/");
    if (!attributes.endsWith("/")) parents.push(own ? path : parent);
    return own ? path : [];
  });
}

export function toRoutes(paths: readonly string[]): PreviewRoute[] {
  return [...new Set(paths)].map((path) => ({ path, label: routeLabelFromPath(path) }));
}

function routeLabelFromPath(path: string): string {
  if (path === "/") return String(phrase("home:preview.routes.home"));
  const name = path.split("/").findLast((segment) => segment && !segment.startsWith(":"));
  return name ? name.replaceAll(/[-_]/g, " ").replace(/^./, (first) => first.toUpperCase()) : path;
}
