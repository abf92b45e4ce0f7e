import { createHighlighterCore, type HighlighterCore, type LanguageInput } from "shiki/core";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";
import type { CodeToken, HighlightRequest, HighlightResult } from "./code-highlighter.ts";
import { codeTheme } from "./code-theme.ts";

// Each grammar is a file of its own that loads when the first code in its language shows.
const grammars: Record<string, LanguageInput> = {
  typescript: () => import("shiki/langs/typescript.mjs"),
  tsx: () => import("shiki/langs/tsx.mjs"),
  javascript: () => import("shiki/langs/javascript.mjs"),
  jsx: () => import("shiki/langs/jsx.mjs"),
  json: () => import("shiki/langs/json.mjs"),
  html: () => import("shiki/langs/html.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  markdown: () => import("shiki/langs/markdown.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  shell: () => import("shiki/langs/shellscript.mjs"),
  log: () => import("shiki/langs/log.mjs"),
  yaml: () => import("shiki/langs/yaml.mjs"),
  python: () => import("shiki/langs/python.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  go: () => import("shiki/langs/go.mjs"),
  scss: () => import("shiki/langs/scss.mjs"),
  graphql: () => import("shiki/langs/graphql.mjs"),
  rust: () => import("shiki/langs/rust.mjs"),
  vue: () => import("shiki/langs/vue.mjs"),
};

const aliases: Record<string, string> = {
  ts: "typescript",
  js: "javascript",
  mjs: "javascript",
  md: "markdown",
  sh: "shell",
  bash: "shell",
  yml: "yaml",
  py: "python",
  rs: "rust",
};

let pending: Promise<HighlighterCore> | undefined;

/** The one highlighter of the window, created on the first call. */
const getHighlighter = (): Promise<HighlighterCore> =>
  (pending ??= createHighlighterCore({
    themes: [codeTheme],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  }));

async function highlight(code: string, language: string): Promise<CodeToken[][] | null> {
  const name = aliases[language.toLowerCase()] ?? language.toLowerCase();
  const grammar = Object.hasOwn(grammars, name) ? grammars[name] : undefined;
  if (!grammar) return null;
  const highlighter = await getHighlighter();
  await highlighter.loadLanguage(grammar);
  const lines = highlighter.codeToTokensBase(code, {
    lang: name === "shell" ? "shellscript" : name,
    theme: codeTheme.name,
    // What exceeds the limit of time stays plain for good, and on a busy machine the first line of a
    // language does: it also builds its expressions. The length alone keeps a line from taking long.
    tokenizeTimeLimit: 0,
    tokenizeMaxLineLength: 2000,
  });
  return lines.map((line) => line.map(({ content, color }) => ({ content, color })));
}

async function answer({ id, code, language }: HighlightRequest): Promise<void> {
  const result: HighlightResult = { id, lines: await highlight(code, language).catch(() => null) };
  postMessage(result, {});
}

addEventListener("message", ({ data }: MessageEvent<HighlightRequest>) => void answer(data));
