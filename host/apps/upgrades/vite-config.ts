import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ArrayExpression, Node, ObjectExpression } from "oxc-parser";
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
export async function addTaggerToViteConfig(config: string, fileName: string): Promise<string> {
  const text = config.includes(componentTaggerPackage) ? config : addImport(config);
  const start = await findPluginListStart(text, fileName);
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

/** The configuration itself comes before others that the file may hold. */
async function findPluginListStart(text: string, fileName: string): Promise<number | undefined> {
  const { parseSync, Visitor } = await import("oxc-parser");
  const { program } = parseSync(fileName, text, { lang: "ts" });
  const exported = program.body.filter(({ type }) => type === "ExportDefaultDeclaration");
  const lists: (ArrayExpression | undefined)[] = [];
  let depth = 0;
  const visitor = new Visitor({
    ObjectExpression(config) {
      // What lies deeper are lists of other tools, such as those of PostCSS.
      if (depth++ === 0) lists.push(findPlugins(config));
    },
    "ObjectExpression:exit"() {
      depth--;
    },
  });
  visitor.visit({ ...program, body: [...exported, ...program.body] });
  const list = lists.find((one) => one !== undefined);
  return list && list.start + 1;
}

/** The plugins of a configuration, also when some are left out again, as by `[...].filter(Boolean)`. */
export function findPlugins(config: ObjectExpression): ArrayExpression | undefined {
  for (const property of config.properties) {
    if (property.type !== "Property" || property.computed) continue;
    const { key, value } = property;
    const name = key.type === "Identifier" ? key.name : key.type === "Literal" && key.value;
    const list = name === "plugins" && arrayOf(value);
    if (list) return list;
  }
  return undefined;
}

function arrayOf(node: Node): ArrayExpression | undefined {
  if (node.type === "ArrayExpression") return node;
  if (node.type === "TSAsExpression" || node.type === "TSSatisfiesExpression")
    return arrayOf(node.expression);
  if (node.type !== "CallExpression" || node.callee.type !== "MemberExpression") return undefined;
  return arrayOf(node.callee.object);
}
