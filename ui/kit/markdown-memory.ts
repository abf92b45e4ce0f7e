import { defaultRehypePlugins, defaultRemarkPlugins, type StreamdownProps } from "streamdown/core";
import { addressesInSentences } from "#bridge/shared/markdown-addresses.ts";
import { eastAsianEmphasis } from "#bridge/shared/markdown-emphasis.ts";
import { writtenNumbers } from "#bridge/shared/markdown-numbers.ts";
import { writtenLines } from "./markdown-lines.ts";

type Tree = object;

interface Parser {
  parser?: (text: string, file: unknown) => Tree;
  data(): { micromarkExtensions?: unknown[]; fromMarkdownExtensions?: unknown[] };
}

function addSyntax(this: unknown): void {
  const data = (this as Parser).data();
  (data.micromarkExtensions ??= []).push(eastAsianEmphasis, addressesInSentences);
  (data.fromMarkdownExtensions ??= []).push(writtenNumbers, writtenLines);
}

export const remarkPlugins = [...Object.values(defaultRemarkPlugins), addSyntax];

const mostTexts = 200;
/** The sanitized trees of the texts shown last, the oldest first. */
const trees = new Map<string, Tree>();

/** A known text is not parsed: an empty tree passes through the steps that follow. */
function skipKnownTexts(this: unknown): void {
  const processor = this as Parser;
  const { parser: parse } = processor;
  processor.parser = (text, file) =>
    trees.has(text) || !parse ? { type: "root", children: [] } : parse(text, file);
}

const recallTree = () => (tree: Tree, file: unknown) => {
  const text = String(file);
  const known = trees.get(text) ?? tree;
  trees.delete(text);
  trees.set(text, known);
  for (const oldest of trees.keys()) if (trees.size > mostTexts) trees.delete(oldest);
  return known;
};

/** For complete texts. A chat that is shown again needs no second parse. */
export const rememberingPlugins = {
  remarkPlugins: [...remarkPlugins, skipKnownTexts],
  rehypePlugins: [...Object.values(defaultRehypePlugins), recallTree],
} satisfies Partial<StreamdownProps>;
