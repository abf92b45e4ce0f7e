/*
 * Runs one query through two searches side by side, one over the project's text and one over its
 * office files, and joins their hits into a single list. Both get the same place and abort signal.
 * Notes on files that were left out take their length from the call's limit before the hits are
 * formatted, and then follow them.
 */
import { relative } from "node:path";
import { z } from "zod";
import { searchLines } from "#host/apps/text-search.ts";
import { locateFile } from "#host/chat/applier/locate.ts";
import { inFolderOfPath } from "#host/chat/mentions/apps.ts";
import { defineTool, everyAgent } from "../../tool-set/tool.ts";
import { locateToRead } from "./locate-to-read.ts";
import { searchOfficeFiles } from "./office-search.ts";
import { formatSearchHits, withEachMatch } from "./search-hits.ts";

export const grepTool = defineTool({
  name: "grep",
  effect: "reads",
  isEssential: true,
  offeredTo: everyAgent,
  summary: "Search file contents across the project for a text pattern.",
  description:
    "Search project files, also office files, for an exact text, in any case. Returns `path:line: text` for each match.",
  input: z.object({
    query: z
      .string()
      .min(1)
      .refine((query) => !query.includes("\n"), "query must be a single line."),
    path: z.string().describe("Search only in this file or folder.").optional(),
  }),
  failure: () => "Error searching",
  async run({ query, path = "" }, call) {
    const { hits, leftOut } = await inFolderOfPath(path, call, async (appPath, place) => {
      // An attachment is found here too, and becomes a path relative to the app. With no place
      // given, `within` stays undefined and neither search is narrowed.
      const target = place && relative(appPath, await locateToRead(appPath, place));
      const within = target ? (await locateFile(appPath, target)).relativePath : undefined;
      const search = { appPath, within, signal: call.abortSignal };
      const [texts, documents] = await Promise.all([
        searchLines({ ...search, query }),
        searchOfficeFiles(query, search),
      ]);
      // Only a file that was asked for by itself has its long lines split into several hits.
      const found = texts.map((file) => (file.path === within ? withEachMatch(file, query) : file));
      return { ...documents, hits: [...found, ...documents.hits] };
    });
    const notes = leftOut.map((note) => `\n${note}`).join("");
    if (hits.length > 0) return formatSearchHits(hits, call.maxLength - notes.length) + notes;
    // Queries such as `foo|bar`, `\d` or `a.*b` get the extra note, but only after they have
    // matched nothing.
    const isPattern = /\||\\[a-z(.]|\.[*+]/.test(query);
    const note = isPattern ? " It is searched as it stands, not as a pattern." : "";
    return `No matches for "${query}"${path ? ` in ${path}` : ""}.${note}${notes}`;
  },
});
