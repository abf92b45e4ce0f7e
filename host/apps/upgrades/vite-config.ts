import { existsSync } from "node:fs";
import { join } from "node:path";
import { externalError } from "#bridge/shared/errors.ts";

export const componentTaggerPackage = "@velkrin-studio-sh/react-vite-component-tagger";

const importTagger = (quote = "'", end = ";") =>
  `import velkrinStudioComponentTagger from ${quote}${componentTaggerPackage}${quote}${end}`;
const taggerCall = "velkrinStudioComponentTagger()";

export function findViteConfigPath(appPath: string): string | undefined {
  const paths = ["vite.config.ts", "vite.config.js"].map((name) => join(appPath, name));
  return paths.find((path) => existsSync(path));
}

/** Makes the tagger the first plugin of a configuration, unless it has the tagger already. */
export function addTaggerToViteConfig(config: string, fileName: string): string {
  const text = config.includes(componentTaggerPackage) ? config : addImport(config);
  const start = findPluginListStart(text);
  if (start === undefined) {
    const message = `Could not find 'plugins: [' in ${fileName}. Manual installation required.`;
    throw externalError(message);
  }
  if (text.includes(taggerCall)) return text;
  return `${text.slice(0, start)}${taggerCall}, ${text.slice(start)}`;
}

function addImport(text: string): string {
  // Whole statements: the names that one imports may stand on lines of their own.
  const last = [...text.matchAll(/^[ \t]*import\s[^'"]*(['"]).*?\1.*$/gm)].at(-1);
  if (!last) return `${importTagger()}\n${text}`;
  const end = last.index + last[0].length;
  // As the project writes its own.
  const [statement, quote] = last;
  const added = importTagger(quote, statement.includes(";") ? ";" : "");
  const lineEnd = text.startsWith("\r", end) ? "\r\n" : "\n";
  return text.slice(0, end) + lineEnd + added + text.slice(end);
}

/** Lists of other tools may stand before the configuration itself. */
function findPluginListStart(text: string): number | undefined {
  const list = /plugins\s*:\s*\[/;
  const config = Math.max(text.indexOf("defineConfig("), 0);
  for (const from of [config, 0]) {
    const match = list.exec(text.slice(from));
    if (match) return from + match.index + match[0].length;
  }
  return undefined;
}
