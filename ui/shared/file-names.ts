/** `dir` keeps its final slash, and is empty for a path without one. */
export function splitPathForDisplay(path: string): { dir: string; name: string } {
  const at = path.lastIndexOf("/") + 1;
  return { dir: path.slice(0, at), name: path.slice(at) };
}

export const fileNameOf = (path: string): string => splitPathForDisplay(path).name;

/** In lower case; a name without a dot is taken whole. */
export const extensionOf = (path: string): string =>
  path.slice(path.lastIndexOf(".") + 1).toLowerCase();

const languages = new Map(
  Object.entries({
    js: "javascript",
    jsx: "javascript",
    ts: "typescript",
    tsx: "typescript",
    html: "html",
    css: "css",
    json: "json",
    md: "markdown",
    py: "python",
    java: "java",
    c: "c",
    cpp: "cpp",
    cs: "csharp",
    go: "go",
    rs: "rust",
    rb: "ruby",
    php: "php",
    swift: "swift",
    kt: "kotlin",
  }),
);

/** The name of a file's language in code blocks and in the editor. */
export const languageFromPath = (path: string): string =>
  languages.get(extensionOf(path)) ?? "plaintext";
