import type { languages } from "monaco-editor";
import { createHighlighterCore } from "shiki/core";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";
import tsx from "shiki/langs/tsx.mjs";

/** By the beginning of a scope: the name that our theme colours. The first that fits counts. */
const tokenNames = [
  ["comment", "comment"],
  ["constant.character.escape", "string.escape"],
  ["string.regexp", "regexp"],
  ["string", "string"],
  ["punctuation.definition.string", "string"],
  ["keyword.operator", "delimiter"],
  ["keyword", "keyword"],
  ["storage", "keyword"],
  ["constant.language", "keyword"],
  ["variable.language", "keyword"],
  ["constant.numeric", "number"],
  ["entity.name.tag", "tag"],
  ["support.class.component", "tag"],
  ["entity.other.attribute-name", "attribute.name"],
  ["entity.name.type", "type"],
  ["support.type", "type"],
  ["meta.embedded", ""],
  ["meta.jsx.children", ""],
] as const;

function tokenNameOf(scopes: readonly string[]): string {
  for (const scope of scopes.toReversed()) {
    const found = tokenNames.find(([start]) => scope.startsWith(start));
    if (found) return found[1];
  }
  return "";
}

/**
 * Where a function begins with type parameters, as in "<T>(a: T) =>", the grammar would see a tag. It
 * is that of TSX for all scripts, since an editor's language does not tell which of them hold JSX.
 */
const typeParameters = /<[^<>]*>(?=\($|\([^()]*\)[^=]*=>)/g;

/** In a longer line colours would cost more time than they are worth. */
const maxLineLength = 5_000;

/** Colours scripts with their JSX, whose texts Monaco itself takes for code. */
export async function createScriptTokens(): Promise<languages.TokensProvider> {
  const highlighter = await createHighlighterCore({
    langs: [tsx],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
  const grammar = highlighter.getLanguage("tsx");
  type Stack = Parameters<typeof grammar.tokenizeLine>[1];
  class State implements languages.IState {
    readonly stack: Stack;
    constructor(stack: Stack) {
      this.stack = stack;
    }
    clone = () => this;
    equals = (other: languages.IState) =>
      other instanceof State &&
      (other.stack === this.stack ||
        (other.stack !== null && this.stack?.equals(other.stack) === true));
  }
  return {
    getInitialState: () => new State(null),
    tokenize(line, state) {
      const stack = state instanceof State ? state.stack : null;
      if (line.length > maxLineLength)
        return { tokens: [{ startIndex: 0, scopes: "" }], endState: state };
      const text = line.replaceAll(typeParameters, (found) => " ".repeat(found.length));
      const { tokens, ruleStack } = grammar.tokenizeLine(text, stack);
      return {
        tokens: tokens.map(({ startIndex, scopes }) => ({
          startIndex,
          scopes: tokenNameOf(scopes),
        })),
        endState: new State(ruleStack),
      };
    },
  };
}
