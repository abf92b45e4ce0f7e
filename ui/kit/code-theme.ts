/*
 * Builds the Shiki theme that the highlighting worker loads. Each foreground is a CSS variable
 * instead of a fixed colour; it travels with the tokens to `CodeText`, which sets it as an inline
 * style, so the browser resolves it on the page.
 */
import type { ThemeRegistrationRaw } from "shiki/core";

/**
 * Maps a colour token to its TextMate scopes. The more specific scope wins, whatever the order
 * here: `keyword.operator.expression` takes the key colour although `keyword.operator` stands in
 * another group.
 */
const scopes: Record<string, string[]> = {
  "": [
    "variable",
    "entity.name.type",
    "meta.embedded.expression",
    "meta.jsx.children",
    "keyword.operator",
    "storage.type.function.arrow",
    "storage.type.java",
  ],
  "--color-code-key": [
    "keyword",
    "keyword.operator.expression",
    "keyword.operator.new",
    "storage",
    "constant.character.escape",
    "markup.deleted",
  ],
  "--color-code-str": [
    "string",
    "string.regexp",
    "markup.inserted",
    "constant.other.reference.link",
  ],
  "--color-code-fn": ["entity.name.function", "support.function", "meta.diff.range"],
  "--color-code-const": [
    "constant",
    "keyword.other.unit",
    "entity.name.tag",
    "support.class.component",
    "support.constant",
    "support.type.property-name",
    "variable.language",
    "markup.heading",
    "markup.inline.raw",
  ],
  "--color-code-note": ["comment", "punctuation.definition.comment", "meta.diff.header"],
};

const ink = "var(--text-color-1)";

/** Colours by token, so that code follows the window's theme without being read again. */
export const codeTheme: ThemeRegistrationRaw & { name: string } = {
  name: "tokens",
  settings: [
    { settings: { foreground: ink, background: "transparent" } },
    ...Object.entries(scopes).map(([token, scope]) => ({
      scope,
      settings: { foreground: token ? `var(${token})` : ink },
    })),
  ],
};
