/*
 * Answers a model's search in two stages: the symbol index comes first, and the text of the app's
 * files is searched only when the index yields nothing. Both stages reach the files through
 * `inFolder`, and either way the model gets one string.
 */
import { z } from "zod";
import { searchLines } from "#host/apps/text-search.ts";
import { createLogger } from "#host/base/logging.ts";
import { searchCodeSymbols } from "../../code-index/symbol-index.ts";
import type { SymbolRow } from "../../code-index/symbol-store.ts";
import { defineTool, everyAgent } from "../../tool-set/tool.ts";
import { formatSearchHits } from "./search-hits.ts";

const log = createLogger("code_index");

export const codeSearchTool = defineTool({
  name: "code_search",
  effect: "reads",
  needsCode: true,
  offeredTo: everyAgent,
  summary: "Search the codebase for a symbol, function, or concept.",
  description:
    "Find functions, classes and other symbols by name. Returns `path:lines signature` for each.",
  input: z.object({ query: z.string() }),
  failure: () => "Error searching code index",
  async run({ query }, { inFolder, maxLength, abortSignal: signal }) {
    // A failing index counts as an empty one, so the search goes on in the text. Nothing here
    // catches a failure of that second search.
    const symbols = await inFolder((appPath) => searchCodeSymbols(appPath, query)).catch(
      (error: unknown) => {
        log.warn("The code index failed; searching the text instead:", error);
        return [];
      },
    );
    if (symbols.length > 0) return symbols.map(describeSymbol).join("\n");
    const hits = await inFolder((appPath) => searchLines({ appPath, query, signal }));
    const note = `No symbols matched "${query}".`;
    // The hits get 200 less than the limit, because the note stands before them: of 10,000 they
    // may fill 9,800.
    return hits.length > 0
      ? `${note} The text stands here:\n${formatSearchHits(hits, maxLength - 200)}`
      : note;
  },
});

function describeSymbol({ symbol_name, signature, ...row }: SymbolRow): string {
  // An empty signature also falls back to the name.
  return `${row.file_path}:${row.start_line}-${row.end_line} ${signature || symbol_name}`;
}
