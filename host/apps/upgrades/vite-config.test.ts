/*
 * Checks where the tagger's import and its plugin call land in a Vite configuration. Whole texts
 * are compared, so a changed space, quote or line ending fails a case too.
 */
import { expect, test } from "vitest";
import { addTaggerToViteConfig } from "./vite-config.ts";

/**
 * In double quotes with a semicolon. Cases that expect single quotes swap them, and the one
 * without semicolons also cuts off the last character.
 */
const taggerImport =
  'import velkrinStudioComponentTagger from "@velkrin-studio-sh/react-vite-component-tagger";';

// Each row holds the end of the test's title, the configuration and the expected result. With no
// import to follow, the new one goes to the top in single quotes; where it is already present,
// only the call is added. An empty list becomes `[velkrinStudioComponentTagger(), ]`, whose
// trailing comma adds no element.
test.each([
  [
    "after the imports, as the first plugin",
    `import { defineConfig } from "vite";
import react from "@vitejs/plugin-react";

export default defineConfig({ plugins: [react()] });`,
    `import { defineConfig } from "vite";
import react from "@vitejs/plugin-react";
${taggerImport}

export default defineConfig({ plugins: [velkrinStudioComponentTagger(), react()] });`,
  ],
  [
    "never within an import of several lines",
    `import {
  defineConfig,
} from "vite"; // The build
const other = { plugins: [] };
export default defineConfig({ plugins : [] });`,
    `import {
  defineConfig,
} from "vite"; // The build
${taggerImport}
const other = { plugins: [] };
export default defineConfig({ plugins : [velkrinStudioComponentTagger(), ] });`,
  ],
  [
    "in a list that stands before the configuration",
    `const shared = { plugins: [a()] };
export default defineConfig(shared);`,
    `${taggerImport.replaceAll('"', "'")}
const shared = { plugins: [velkrinStudioComponentTagger(), a()] };
export default defineConfig(shared);`,
  ],
  [
    "in the project's own style",
    "import react from '@vitejs/plugin-react'\r\nexport default { plugins: [react()] }\r\n",
    `import react from '@vitejs/plugin-react'\r\n${taggerImport.replaceAll('"', "'").slice(0, -1)}\r\nexport default { plugins: [velkrinStudioComponentTagger(), react()] }\r\n`,
  ],
  [
    "where the list has a type",
    `${taggerImport}\nexport default { plugins: [react()] as PluginOption[] };`,
    `${taggerImport}\nexport default { plugins: [velkrinStudioComponentTagger(), react()] as PluginOption[] };`,
  ],
  [
    "to no other tool's plugins",
    `import react from "@vitejs/plugin-react";
// plugins: []
export default defineConfig(({ mode }) => ({
  css: { postcss: { plugins: [tailwind()] } },
  plugins: [react(), mode === "development" && tag()].filter(Boolean),
}));`,
    `import react from "@vitejs/plugin-react";
${taggerImport}
// plugins: []
export default defineConfig(({ mode }) => ({
  css: { postcss: { plugins: [tailwind()] } },
  plugins: [velkrinStudioComponentTagger(), react(), mode === "development" && tag()].filter(Boolean),
}));`,
  ],
])("the tagger is added %s", async (_case, config, expected) => {
  expect(await addTaggerToViteConfig(config, "vite.config.ts")).toBe(expected);
  // A second run over the result must change nothing, or repeating the upgrade would add the
  // import or the call twice.
  expect(await addTaggerToViteConfig(expected, "vite.config.ts")).toBe(expected);
});
