import type { ChatResponseEnd } from "#bridge/shared/chat-turns/request.ts";
import { hasContent } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { tellsChanges } from "./running-apps.ts";

/** A text beside the app, such as its README: whoever reads it, the app's pages do not show it. */
const note = /^[^/]+\.(?:md|txt)$/i;
const moduleFile = /\.(?:[cm]?[jt]sx?|vue|svelte|astro|css|s[ac]ss|less)$/;
/** A development server hands these out as they are, and follows none of them. */
const staticFolder = /(?:^|\/)(?:public|static)\//;
/**
 * The app's own API. Nobody tells a page that it answers otherwise now. In `src/api/` are mostly the
 * functions by which the page calls one.
 */
const serverCode = /(?:^|\/)(?:(?:backend|server)(?:\/|\.[cm]?[jt]s$)|(?<!src\/)api\/)/;
/** Only a page that imports a package shows it, and one whose import has failed is loaded anew anyway. */
const packageFile = /(?:^|\/)(?:package(?:-lock)?\.json|pnpm-(?:lock|workspace)\.yaml)$/;
/** What a build or a test run leaves. A page that takes updates is not made of it. */
const result = /^(?:build|coverage|dist|out)\//;

const isModule = (path: string) =>
  result.test(path) ||
  packageFile.test(path) ||
  (moduleFile.test(path) && !staticFolder.test(path) && !serverCode.test(path));

/** Whether a page that takes updates over by itself shows what has become of these files. */
export const reachPages = (paths: readonly string[]): boolean =>
  paths.every((path) => note.test(path) || isModule(path));

/** Tells whether the app's open pages need to be loaded anew for what a turn has changed. */
export async function findSoleChanges(
  appId: number,
  requestId: string,
): Promise<ChatResponseEnd["updatedOnly"]> {
  if (tellsChanges(appId)) return "notes";
  const changes = await readRecord(requestId);
  if (!changes) return undefined;
  const files = changes
    .filter(({ before, after }) => hasContent(before) || hasContent(after))
    .map(({ path }) => path);
  if (!reachPages(files)) return undefined;
  // A command without any changes may have installed packages, which are in no record.
  return files.length > 0 && files.every((path) => note.test(path)) ? "notes" : "modules";
}
