import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { ripgrepSearch } from "#host/apps/text-search.ts";
import { createLogger } from "#host/base/logging.ts";
import { searchCodeSymbols } from "../../code-index/symbol-index.ts";
import type { SymbolRow } from "../../code-index/symbol-store.ts";
import { defineTool } from "../../tool-set/tool.ts";

const log = createLogger("code_index");

export const codeSearchTool = defineTool({
  name: "code_search",
  description:
    "Search code index by symbol/function/concept name. Returns file, line range, signature.",
  input: z.object({ query: z.string().describe("Symbol or concept name to search for.") }),
  failure: () => "Error searching code index",
  async run({ query }, { inFolder }) {
    const hits = await inFolder((appPath) =>
      searchCodeSymbols(appPath, query).then(
        (rows) => rows.map(describeSymbol),
        (error: unknown) => {
          log.warn("The code index failed; searching the text instead:", error);
          return ripgrepSearch({ appPath, query });
        },
      ),
    );
    return hits.length > 0 ? hits : `No symbols matched "${query}".`;
  },
});

function describeSymbol(row: SymbolRow) {
  return {
    file: row.file_path,
    symbol: row.symbol_name,
    kind: row.kind,
    lines: `${row.start_line}-${row.end_line}`,
    signature: row.signature,
    dependencies: parseJson(row.dependencies ?? "[]"),
  };
}
