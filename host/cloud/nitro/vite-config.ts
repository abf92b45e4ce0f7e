import type { ArrayExpression, Directive, Node, ObjectExpression, Statement } from "oxc-parser";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findPlugins } from "#host/apps/upgrades/vite-config.ts";

type TopLevel = (Directive | Statement)[];

const pluginModule = "nitro/vite";

export class ViteConfigPatchError extends VelkrinStudioError {
  constructor(message: string) {
    super(message, ErrorKind.Precondition);
    this.name = "ViteConfigPatchError";
  }
}

/**
 * Returns the config with the Nitro plugin, and everything else byte for byte as it was. A config of
 * another shape than `export default defineConfig({ plugins: [...] })` is refused, never guessed at.
 */
export async function addNitroPlugin(fileName: string, source: string): Promise<string> {
  const [{ parseSync }, { default: MagicString }] = await Promise.all([
    import("oxc-parser"),
    import("magic-string"),
  ]);
  const { program, errors } = parseSync(fileName, source, { lang: "ts", preserveParens: false });
  if (errors[0])
    throw new ViteConfigPatchError(`Failed to parse ${fileName}: ${errors[0].message}`);
  const plugins = findPluginsArray(findConfigObject(program.body, fileName), fileName);
  const edited = new MagicString(source);

  if (!importsNitroPlugin(program.body, fileName)) {
    const lineEnd = source.includes("\r\n") ? "\r\n" : "\n";
    const line = `import { nitro } from "${pluginModule}";`;
    const lastImport = program.body.findLast(({ type }) => type === "ImportDeclaration");
    if (lastImport) edited.appendLeft(lastImport.end, lineEnd + line);
    else edited.prepend(line + lineEnd);
  }
  // Nitro must be the last plugin, or its fallback route would catch Vite's own requests.
  if (!plugins.elements.some((element) => isCallOf(element, "nitro"))) {
    const last = plugins.elements.findLast((element) => element !== null);
    if (last) {
      const ownLine = /\r?\n[ \t]*$/.exec(source.slice(plugins.start, last.start))?.[0];
      const end = last.end + (/^[\s)]*\)/.exec(source.slice(last.end))?.[0].length ?? 0);
      edited.appendLeft(end, `,${ownLine ?? " "}nitro()`);
    } else edited.appendLeft(plugins.start + 1, "nitro()");
  }
  return edited.toString();
}

const isNamed = (node: Node | null, name: string) =>
  node?.type === "Identifier" && node.name === name;

const isCallOf = (node: Node | null, name: string) =>
  node?.type === "CallExpression" && isNamed(node.callee, name);

function findConfigObject(body: TopLevel, fileName: string): ObjectExpression {
  const call = body.find((node) => node.type === "ExportDefaultDeclaration")?.declaration;
  if (call?.type !== "CallExpression" || !isNamed(call.callee, "defineConfig")) {
    throw new ViteConfigPatchError(
      `Could not find \`export default defineConfig(...)\` in ${fileName}.`,
    );
  }
  const config = valuesOf(call.arguments[0]).find((node) => node?.type === "ObjectExpression");
  if (config) return config;
  throw new ViteConfigPatchError(
    `Could not locate the config object inside defineConfig(...) in ${fileName}.`,
  );
}

/** The node itself or, for a function, what it returns. */
function valuesOf(node: Node | undefined): (Node | null | undefined)[] {
  if (node?.type !== "ArrowFunctionExpression" && node?.type !== "FunctionExpression")
    return [node];
  if (node.body?.type !== "BlockStatement") return [node.body];
  return node.body.body.flatMap((step) => (step.type === "ReturnStatement" ? [step.argument] : []));
}

function findPluginsArray(config: ObjectExpression, fileName: string): ArrayExpression {
  const plugins = findPlugins(config);
  if (plugins) return plugins;
  throw new ViteConfigPatchError(`Could not find a \`plugins\` array in ${fileName}.`);
}

/** Throws when the name `nitro` stands for something else. */
function importsNitroPlugin(body: TopLevel, fileName: string): boolean {
  const bindings = body.flatMap((node) => describeNitroBinding(node) ?? []);
  if (bindings.includes(`import from "${pluginModule}"`)) return true;
  if (bindings.length === 0) return false;
  throw new ViteConfigPatchError(
    `\`nitro\` is already bound by ${bindings[0]} in ${fileName}; cannot safely add the Nitro plugin.`,
  );
}

function describeNitroBinding(node: Node | null): string | undefined {
  switch (node?.type) {
    case "ImportDeclaration":
      return node.specifiers.some(({ local }) => isNamed(local, "nitro"))
        ? `import from "${node.source.value}"`
        : undefined;
    case "VariableDeclaration":
      return node.declarations.some(({ id }) => isNamed(id, "nitro"))
        ? "local variable declaration"
        : undefined;
    case "FunctionDeclaration":
      return isNamed(node.id, "nitro") ? "function declaration" : undefined;
    case "ExportNamedDeclaration":
      return describeNitroBinding(node.declaration);
    default:
      return undefined;
  }
}
