// The recorder must name an element exactly as Playwright does when it replays the test. So its
// build takes the functions that Playwright itself runs in a page, from the installed package.
import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { runInNewContext } from "node:vm";
import type { Plugin } from "rolldown";

const moduleName = "./playwright-rules.js";

export const playwrightRules: Plugin = {
  name: "playwright-rules",
  resolveId: (id) => (id === moduleName ? { id, moduleSideEffects: false } : undefined),
  load: (id) => (id === moduleName ? readPageScript() : undefined),
};

/** The script's text stands in the package as one string literal. */
async function readPageScript(): Promise<string> {
  const bundle = fileURLToPath(import.meta.resolve("playwright-core/lib/coreBundle"));
  const lines = (await readFile(bundle, "utf8")).split("\n");
  const line = lines.find((text) => text.includes("var injectedScript_exports = "));
  const script = line && String(runInNewContext(line.slice(line.indexOf("'"))));
  // What it exports would keep the bundler from leaving out the functions that the recorder never calls.
  const functions = script?.replace(
    /^var injectedScript_exports = [^]*?\nmodule\.exports = .*$/m,
    "",
  );
  if (!functions || functions === script)
    throw new Error("The installed Playwright keeps the script that it runs in pages elsewhere.");
  return `${functions}\nexport { ${names.join(", ")} };`;
}

const names = [
  "beginAriaCaches",
  "elementText",
  "endAriaCaches",
  "getAriaRole",
  "getElementAccessibleNameText",
  "getElementLabels",
  "isElementHiddenForAria",
  "isElementVisible",
  "isGuidLike",
  "normalizeWhiteSpace",
];
