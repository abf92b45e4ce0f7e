import { posix } from "node:path";
import { installedFiles } from "#host/apps/changed-files.ts";

/** A text beside the app, such as its README: whoever reads it, the app's pages do not show it. */
const note = /^[^/]+\.(?:md|txt|docx|pptx)$/i;
/** Angular makes the templates of components part of their modules. */
const moduleFile =
  /\.(?:[cm]?[jt]sx?|vue|svelte|astro|css|s[ac]ss|less)$|(?:^|\/)src\/app\/.*\.html$/;
/** A development server hands these out as they are, and follows none of them. */
const staticFolder = /(?:^|\/)(?:public|static)\//;
/**
 * The app's own API. Nobody tells a page that it answers otherwise now. In `src/api/` are mostly the
 * functions by which the page calls one.
 */
const serverCode = /(?:^|\/)(?:(?:backend|server)(?:\/|\.[cm]?[jt]s$)|(?<!src\/)api\/)/;
/** What a build or a test run leaves. A page that takes updates is not made of it. */
const result = /^(?:build|coverage|dist|out)\//;

const isModule = (path: string) =>
  result.test(path) ||
  // Only a page that imports a package shows it, and one whose import has failed is loaded anew anyway.
  installedFiles.includes(posix.basename(path)) ||
  (moduleFile.test(path) && !staticFolder.test(path) && !serverCode.test(path));

/**
 * What the app's open pages lack after a change of these files: nothing, what a page takes over that is
 * told of changed modules, or anything, so that all have to be loaded anew.
 */
export function findPageChange(paths?: readonly string[]): "none" | "modules" | "any" {
  if (!paths?.every((path) => note.test(path) || isModule(path))) return "any";
  // A command without any changes may have installed packages, which are in no record.
  return paths.length > 0 && paths.every((path) => note.test(path)) ? "none" : "modules";
}
