// Monaco, set up for this window. It weighs several megabytes: only modules that are loaded by
// `import()` may import this one.

import * as monaco from "monaco-editor";
import { plainLocale } from "#bridge/shared/plain-locale.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { languageFromPath } from "#ui/shared/file-names.ts";
import { createScriptTokens } from "./script-tokens.ts";
import { editorTheme, readToken } from "./theme.ts";
import { startWorker } from "./workers.ts";

export { monaco };

const font = { fontFamily: readToken("--font-mono"), fontSize: 13, lineHeight: 20 };

/** The browser's own languages may lack the user's. */
const systemScript = new Intl.Locale(plainLocale()).maximize().script;

/** What all editors of the window have in common. */
export const editorOptions = {
  ...font,
  automaticLayout: true,
  scrollBeyondLastLine: false,
  wordWrap: "off",
  lineNumbers: "on",
  lineNumbersMinChars: 4,
  padding: { top: 8, bottom: 8 },
  scrollbar: { verticalScrollbarSize: 10, horizontalScrollbarSize: 10 },
  // Suggestions and hovers may reach over the edge of a narrow pane.
  fixedOverflowWidgets: true,
  // Monaco would offer to remove them from the file, in a dialog of the browser.
  unusualLineTerminators: "off",
  // Monaco knows "fr", but not the "fr-CA" of the system, and would frame each ’ of a French text as suspicious.
  // Of many languages, such as Slovenian, it knows nothing at all.
  unicodeHighlight: {
    // Of those with Cyrillic or Greek letters it knows Russian alone, and would frame "сар" for looking like "cap".
    ambiguousCharacters: !/Cyrl|Grek/.test(systemScript ?? ""),
    allowedCharacters: { "–": true, "‘": true, "’": true },
    allowedLocales: Object.fromEntries(navigator.languages.map((language) => [language, true])),
  },
} satisfies monaco.editor.IEditorOptions;

/** `uri` must end with the file's path: its extension tells TypeScript where JSX is allowed. */
export function createTextModel(text: string, uri: string): monaco.editor.ITextModel {
  const language = languageFromPath(uri);
  // Without a language Monaco goes by the extension, and it knows many more than we do.
  const known = language === "plaintext" ? undefined : language;
  return monaco.editor.createModel(text, known, monaco.Uri.parse(uri));
}

/** Components and templates in formats that Monaco doesn't know are HTML above all. */
const htmlExtensions = [".vue", ".svelte", ".astro", ".ejs", ".njk"];

/** Each editor sees one file without its project, so only syntax errors can be trusted. */
function configureLanguages(): void {
  monaco.languages.register({ id: "html", extensions: htmlExtensions });
  const { typescriptDefaults, JsxEmit } = monaco.typescript;
  typescriptDefaults.setCompilerOptions({
    ...typescriptDefaults.getCompilerOptions(),
    jsx: JsxEmit.React,
  });
  typescriptDefaults.setDiagnosticsOptions({
    noSemanticValidation: true,
    noSuggestionDiagnostics: true,
  });
  // Every new app has comments in its tsconfig.json, and Tailwind's rules in its style sheet.
  monaco.json.jsonDefaults.setDiagnosticsOptions({ comments: "ignore", schemaRequest: "ignore" });
  monaco.css.cssDefaults.setOptions({ ...monaco.css.cssDefaults.options, validate: false });
}

function followWindowTheme(): void {
  const apply = () => {
    const isDark = document.documentElement.classList.contains("dark");
    const name = isDark ? "velkrin-studio-dark" : "velkrin-studio-light";
    monaco.editor.defineTheme(name, editorTheme(isDark));
    monaco.editor.setTheme(name);
  };
  apply();
  new MutationObserver(apply).observe(document.documentElement, { attributeFilter: ["class"] });
}

async function setupCodeEditor(): Promise<void> {
  globalThis.MonacoEnvironment = { getWorker: (_id, label) => startWorker(label) };
  configureLanguages();
  followWindowTheme();
  const scriptTokens = await createScriptTokens();
  for (const language of ["typescript", "javascript"])
    monaco.languages.setTokensProvider(language, scriptTokens);
  // The context menu opens beside the editor, where it would find no colours, not even a background.
  monaco.editor.onDidCreateEditor((editor) =>
    editor.getContainerDomNode().classList.add("monaco-component"),
  );
  monaco.editor.registerLinkOpener({
    open(link) {
      openExternalUrl(link.toString(true));
      return true;
    },
  });
  // Monaco measures characters once. Measured in a fallback font, the cursor would be misplaced.
  await document.fonts.load(`${font.fontSize}px ${font.fontFamily}`).catch(() => {});
}

await setupCodeEditor();
