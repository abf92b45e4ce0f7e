import type { ChatResponseEnd } from "#bridge/shared/chat-turns/request.ts";
import { hasContent } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";

/** A text beside the app, such as its README: whoever reads it, the app's pages do not show it. */
const note = /^[^/]+\.(?:md|txt)$/i;
const moduleFile = /\.(?:[cm]?[jt]sx?|vue|svelte|astro|css|s[ac]ss|less)$/;
/** A development server hands these out as they are, and follows none of them. */
const staticFolder = /(?:^|\/)(?:public|static)\//;

const isModule = (path: string) => moduleFile.test(path) && !staticFolder.test(path);

/** Tells whether the app's open pages need to be loaded anew for what a turn has changed. */
export async function findSoleChanges(requestId: string): Promise<ChatResponseEnd["updatedOnly"]> {
  const changes = (await readRecord(requestId)) ?? [];
  const files = changes.filter(({ before, after }) => hasContent(before) || hasContent(after));
  const paths = files.map(({ path }) => path);
  const others = paths.filter((path) => !note.test(path));
  if (paths.length === 0 || !others.every(isModule)) return undefined;
  return others.length === 0 ? "notes" : "modules";
}
