// The routes of frameworks that derive them from file names. Routes with parameters are left out.

const withoutIndex = (name: string): string => `/${name}`.replace(/\/index$/, "") || "/";

/**
 * Paths with a square bracket are dropped first for both layouts. A pages file then gives its
 * name, so pages/blog/index.tsx becomes /blog, while api files and names that begin with an
 * underscore do not match.
 */
export function discoverNextRoutes(files: readonly string[]): string[] {
  const plain = files.filter((file) => !file.includes("["));
  const pages = plain.flatMap((file) => {
    const name = /^pages\/(?!api\/)((?:.*\/)?[^_/][^/]*)\.(?:[jt]sx?|mdx)$/i.exec(file)?.[1];
    return name ? withoutIndex(name) : [];
  });
  const appRoutes = plain.flatMap((file) => {
    const folders = /^(?:src\/)?app\/(.*\/|)page\.(?:[jt]sx?|mdx)$/i.exec(file)?.[1];
    // The file app/page.tsx captures an empty string, which is the root route, so only undefined
    // means no match.
    if (folders === undefined) return [];
    // Folders in parentheses add nothing to the address: app/(shop)/cart/page.tsx gives /cart.
    const segments = folders.split("/").filter((segment) => segment && !segment.startsWith("("));
    return `/${segments.join("/")}`;
  });
  return [...pages, ...appRoutes];
}

export function discoverAstroRoutes(files: readonly string[]): string[] {
  return files.flatMap((file) => {
    const name = /^src\/pages\/(?!api\/)(.+)\.(?:astro|html|mdx?)$/i.exec(file)?.[1];
    // An underscore at the start of a folder or of the file name rules the page out.
    return name && !/\[|(?:^|\/)_/.test(name) ? withoutIndex(name) : [];
  });
}

export const isFileRouteMarker = (file: string): boolean =>
  /^src\/(?:routetree\.gen\.[jt]s|routes\/__root\.[jt]sx?)$/i.test(file);

/** The endings of files that hold one piece of a route. */
const pieces = new Set([
  "route",
  "lazy",
  "component",
  "errorComponent",
  "pendingComponent",
  "loader",
]);

export function discoverFileRoutes(files: readonly string[]): string[] {
  return files.flatMap((file) => {
    const name = /^src\/routes\/(.+)\.[jt]sx?$/i.exec(file)?.[1];
    return name && name !== "__root" && !name.includes("$") ? (fileRoute(name) ?? []) : [];
  });
}

function fileRoute(name: string): string | undefined {
  // A dot separates parts as a slash does, and "[.]" is a real dot.
  const segments = name
    .split("/")
    .filter(Boolean)
    .map((segment) =>
      segment.split(/(?<!\[)\.|\.(?!\])/).map((part) => part.replaceAll("[.]", ".")),
    );
  const written = segments.flat();
  if (written.some((part) => part.startsWith("-"))) return undefined;

  const path = segments
    .flatMap((parts, index) => {
      const isLast = index === segments.length - 1;
      // A last segment made of pieces alone names its folder's route: posts/route.lazy gives
      // /posts.
      if (isLast && parts[0] === "route" && parts.every((part) => pieces.has(part))) return [];
      // Only an ending after a dot is dropped, so posts.lazy gives posts, but a file named just
      // lazy stays a route.
      return parts.length > 1 && pieces.has(parts.at(-1) ?? "") ? parts.slice(0, -1) : parts;
    })
    // Groups and layouts add nothing to the path.
    .filter((part) => !/^(?:\(.*\)$|_)/.test(part))
    .map((part) => part.replace(/_$/, ""))
    .filter((part) => part && part !== "index")
    .join("/");
  // An empty path is the root only if the name said index or route. So index gives /, and _layout
  // gives undefined.
  return path || written.includes("index") || written.includes("route") ? `/${path}` : undefined;
}
