import { expect, test } from "vitest";
import { addTaggerToViteConfig } from "./vite-config.ts";

const taggerImport =
  'import velkrinStudioComponentTagger from "@velkrin-studio-sh/react-vite-component-tagger";';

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
])("the tagger is added %s", (_case, config, expected) => {
  expect(addTaggerToViteConfig(config, "vite.config.ts")).toBe(expected);
  expect(addTaggerToViteConfig(expected, "vite.config.ts")).toBe(expected);
});
