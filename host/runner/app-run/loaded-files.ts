import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { readProjectTextSync } from "#host/base/project-folder.ts";
import { isWithin } from "#host/base/safe-paths.ts";

interface Language {
  program: RegExp;
  /** What a command or an import may leave out at the end of a file's name. */
  endings: string[];
  imports: RegExp;
  /** Where the file of an import may be. */
  locate(name: string, from: string, folders: string[]): string[];
}

const languages: Language[] = [
  {
    program: /^node(?:\.exe)?$/i,
    endings: [".js", ".cjs", ".mjs", ".json", ".ts", ".mts", ".tsx", "/index.js", "/index.ts"],
    imports: /\b(?:from|import|require)\s*\(?\s*["']([.@~][^"']*)["']/g,
    locate(name, from, folders) {
      // TypeScript names the file that it makes of another.
      const path = name.replace(/\.[cm]?js$/, "");
      if (name.startsWith(".")) return [name, path].map((one) => resolve(dirname(from), one));
      // Such as "@shared/schema" and "@/schema".
      return folders.flatMap((folder) => [
        join(folder, path.slice(1)),
        join(folder, "src", path.slice(1)),
      ]);
    },
  },
  {
    program: /^python[\d.]*(?:\.exe)?$/i,
    endings: [".py", "/__init__.py"],
    imports: /^[ \t]*(?:from|import)[ \t]+(\.*\w[\w.]*)/gm,
    locate(name, from, folders) {
      const [, up = "", path = ""] = /^\.?(\.*)(.*)$/.exec(name) ?? [];
      const places = name.startsWith(".")
        ? [join(dirname(from), "../".repeat(up.length))]
        : folders;
      return places.map((place) => join(place, path.replaceAll(".", "/")));
    },
  },
];

/** Most tools, as Vite and webpack, read them when they start, and never again. */
const toolSettings = /^(?:babel|craco|postcss|vue|webpack)\.[\w.-]+$|^\.(?:babel|postcss)rc\b/;
const environment = /^\.env/;
/** Vite and Next.js, say, follow these files by themselves. */
const keepsEnvironment = /[\\/](?:craco|react-scripts|vue-cli-service)\b/;
/** Installed programs that run a script of the project in their own process. */
const scriptRunner = /[\\/](?:babel-node|flask|gunicorn|ts-node|uvicorn)(?:\/dist\/bin\.js)?$/;
const takesValue = /^(?:-[Cer]|--(?:conditions|eval|import|loader|require))$/;

const isInstalled = (path: string) => /[\\/](?:node_modules|site-packages|\.yarn)[\\/]/.test(path);
const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() === true;

/** Empty for a link, and for what holds too much, or no text: that imports nothing. */
function readCode(folder: string, file: string): string {
  try {
    return readProjectTextSync(folder, relative(folder, file)) ?? "";
  } catch {
    return "";
  }
}

/**
 * The files of the project that a process has read since it was started, and does not follow: a script
 * with what it imports, or the settings of a tool.
 */
export function listLoadedFiles(
  { args: [program = "", ...args], folder: start }: { args: string[]; folder: string },
  folder: string,
): string[] {
  const language = languages.find((one) => one.program.test(basename(program)));
  if (!language) return [];
  const files = new Set<string>();
  const add = (...paths: string[]) => {
    const places = paths.flatMap((path) => ["", ...language.endings].map((end) => path + end));
    const file = places.find(isFile);
    if (file && isWithin(folder, file) && !isInstalled(file)) files.add(file);
  };
  const addSettings = (names: RegExp) => {
    // The folder may be gone, or that of somebody else.
    if (!isWithin(folder, start) || !existsSync(start)) return;
    for (const name of readdirSync(start)) if (names.test(name)) add(join(start, name));
  };

  const words = args.filter(
    (arg, index) => !arg.startsWith("-") && !takesValue.test(args[index - 1] ?? ""),
  );
  const script = resolve(start, words[0] ?? "");
  if (isInstalled(script) && !scriptRunner.test(script)) {
    addSettings(toolSettings);
    if (keepsEnvironment.test(script)) addSettings(environment);
    return [...files];
  }
  for (const word of words) {
    // As in "uvicorn shop.main:app", but not in "C:\\".
    const name = word.replace(/(?<!^\w):.*$/, "");
    add(resolve(start, name), resolve(start, name.replaceAll(".", "/")));
  }
  // Flask looks for these by itself.
  if (files.size === 0 && /\bflask$/.test(script)) add(join(start, "wsgi"), join(start, "app"));
  if (files.size === 0) return [];
  for (const file of files) {
    for (const [, name = ""] of readCode(folder, file).matchAll(language.imports))
      add(...language.locate(name, file, [start, folder]));
  }
  addSettings(environment);
  return [...files];
}
