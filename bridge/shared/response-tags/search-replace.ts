export interface SearchReplaceBlock {
  search: string;
  replace: string;
}

export type BlockResult = { success: true; content: string } | { success: false; error: string };

/** After a failure `content` is the text as it came in; after a success `error` is empty. */
export interface BlocksResult {
  success: boolean;
  content: string;
  error: string;
}

const noBlocksError = [
  "No valid SEARCH/REPLACE blocks found. Expected:",
  "<<<<<<< SEARCH",
  "(original lines)",
  "=======",
  "(replacement lines)",
  ">>>>>>> REPLACE",
].join("\n");

const noLineError = "An empty text must be written as one empty line between its markers";

// Each text is captured with the line break before it, so that an empty line stays a line of
// its own block and is never taken for white space of the marker.
const blockPattern =
  /<{5}\s*SEARCH[^\S\n]*(?=\n)(.*?)\n={5,}[^\S\n]*(?=\n)(.*?)\n>{5,}\s*REPLACE/gs;

/** Null stands for a block that has no line at all between two of its markers. */
function scanBlocks(body: string): (SearchReplaceBlock | null)[] {
  return Array.from(body.matchAll(blockPattern), ([, search, replace]) =>
    search && replace ? { search: fromFirstLine(search), replace: fromFirstLine(replace) } : null,
  );
}

/** Drops leading blank lines and keeps the indentation of the first line with text. */
function fromFirstLine(text: string): string {
  return text.replace(/^\s*\n/, "");
}

export function parseSearchReplaceBlocks(body: string): SearchReplaceBlock[] {
  return scanBlocks(body).filter((block) => block !== null);
}

/** Replaces the one exact occurrence of `search`; the replacement is taken literally. */
export function applySearchReplaceBlock(
  content: string,
  search: string,
  replace: string,
): BlockResult {
  if (search === "") return { success: false, error: "Search text is empty" };
  const around = content.split(search);
  const matches = around.length - 1;
  if (matches === 1) return { success: true, content: around.join(replace) };
  const problem =
    matches === 0
      ? "Search text was not found in the file."
      : `Search text matches ${matches} locations in the file; it must match exactly once.`;
  return { success: false, error: `${problem} Search text:\n${search}` };
}

/** Applies the blocks of a tag body in order: all of them or none. */
export function applySearchReplaceBlocks(original: string, body: string): BlocksResult {
  const fail = (error: string) => ({ success: false, content: original, error });
  const blocks = scanBlocks(body);
  if (blocks.every((block) => block === null)) return fail(noBlocksError);

  let content = original;
  for (const [index, block] of blocks.entries()) {
    if (!block) return fail(`Block ${index + 1}: ${noLineError}`);
    const result = applySearchReplaceBlock(content, block.search, block.replace);
    if (!result.success) return fail(`Block ${index + 1}: ${result.error}`);
    content = result.content;
  }
  return { success: true, content, error: "" };
}
