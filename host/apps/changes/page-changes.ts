import type { ChatResponseEnd } from "#bridge/shared/chat-turns/request.ts";
import { hasContent } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";

/** A text beside the app, such as its README: whoever reads it, the app's pages do not show it. */
const note = /^[^/]+\.(?:md|txt)$/i;
const moduleFile = /\.(?:[cm]?[jt]sx?|vue|svelte|astro|css|s[ac]ss|less)$/;
/** A development server hands these out as they are, and follows none of them. */
const staticFolder = /(?:^|\/)(?:public|static)\//;
/** What a build or a test run leaves. A page that takes updates is not made of it. */
const result = /^(?:build|coverage|dist|out)\//;

const isModule = (path: string) =>
  result.test(path) || (moduleFile.test(path) && !staticFolder.test(path));

/** Tells whether the app's open pages need to be loaded anew for what a turn has changed. */
export async function findSoleChanges(requestId: string): Promise<ChatResponseEnd["updatedOnly"]> {
  const changes = await readRecord(requestId);
  if (!changes) return undefined;
  const files = changes.filter(({ before, after }) => hasContent(before) || hasContent(after));
  const others = files.map(({ path }) => path).filter((path) => !note.test(path));
  if (!others.every(isModule)) return undefined;
  // A command without any changes may have installed packages, which are in no record.
  return files.length > 0 && others.length === 0 ? "notes" : "modules";
}
