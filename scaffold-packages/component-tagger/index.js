import { realpathSync } from "node:fs";
import { basename, relative } from "node:path";
import { parse } from "@babel/parser";
import { MagicString } from "magic-string";

const idAttribute = "data-velkrin-studio-id";
const nameAttribute = "data-velkrin-studio-name";

const source = /\.[jt]sx$/;
// These render nothing of their own, and React complains about any attribute on them.
const fragment = /^(React\.)?Fragment$/;
// The elements of a 3D scene are objects, on which an unknown attribute is an error.
const sceneLibrary = /^@react-three\//;

export default function componentTagger() {
  let root = "";
  return {
    name: "velkrin-studio-component-tagger",
    apply: "serve",
    // Later plugins turn the elements into calls.
    enforce: "pre",
    configResolved(config) {
      root = config.resolve.preserveSymlinks ? config.root : realpathSync(config.root);
    },
    transform(code, id) {
      const [file] = id.split("?");
      if (!source.test(file)) return null;
      const path = relative(root, file).replaceAll("\\", "/");
      if (path.startsWith("../") || path.includes("node_modules/")) return null;
      return tagElements(code, path);
    },
    // Tailwind reads the classes of all sources, but Vite lets it do so again only when one of before changes.
    hotUpdate({ type, file, modules }) {
      const { config, moduleGraph } = this.environment;
      if (type !== "create" || !file.startsWith(`${config.root}/src/`)) return undefined;
      const sheets = Array.from(moduleGraph.idToModuleMap.values()).filter(({ id }) =>
        /\/src\/.+(?<!\.module)\.css$/.test(id),
      );
      return [...modules, ...sheets];
    },
  };
}

function tagElements(code, path) {
  const program = parseSource(code, path);
  if (program === null || program.body.some(importsSceneLibrary)) return null;

  const tagged = new MagicString(code);
  for (const element of openingElements(program)) {
    const { name, attributes, loc } = element;
    const label = code.slice(name.start, name.end);
    if (fragment.test(label) || attributes.some(isTag)) continue;
    const place = `${path}:${loc.start.line}:${loc.start.column}`;
    const tags = ` ${idAttribute}={${JSON.stringify(place)}} ${nameAttribute}="${label}"`;
    // First of all attributes, so that a component hands on the place where it is used.
    tagged.appendLeft((element.typeParameters ?? name).end, tags);
  }
  if (!tagged.hasChanged()) return null;
  // The source is resolved from the file's own folder.
  const map = tagged.generateMap({ source: basename(path), includeContent: true, hires: true });
  return { code: tagged.toString(), map };
}

/** Null for what doesn't parse: the plugins that follow tell the user what is wrong with it. */
function parseSource(code, path) {
  const plugins = path.endsWith(".tsx") ? ["jsx", "typescript", "decorators"] : ["jsx"];
  try {
    return parse(code, { sourceType: "module", plugins }).program;
  } catch {
    return null;
  }
}

function importsSceneLibrary(statement) {
  return statement.type === "ImportDeclaration" && sceneLibrary.test(statement.source.value);
}

function isTag(attribute) {
  return attribute.type === "JSXAttribute" && attribute.name.name === idAttribute;
}

function* openingElements(node) {
  if (node.type === "JSXOpeningElement") yield node;
  for (const value of Object.values(node)) {
    for (const child of Array.isArray(value) ? value : [value]) {
      if (typeof child?.type === "string") yield* openingElements(child);
    }
  }
}
