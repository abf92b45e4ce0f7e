import { globToRegExp } from "#host/base/glob.ts";

interface Rule {
  pattern: RegExp;
  /** Stands in each path that matches. To look for it takes a tenth of the time. */
  part: string;
  isNegated: boolean;
  isForFolders: boolean;
}

/** The longest path on usual systems. A regular expression fails for lines that are much longer. */
const longestPath = 4_096;

type Verdict = "ignored" | "kept" | undefined;

/** What one `.gitignore` file says of the paths below its folder; a folder's path ends with "/". */
export class IgnoreFile {
  readonly #rules: Rule[];
  readonly #folders = new Map<string, Verdict>();
  readonly #ignoreCase: boolean;

  constructor(text: string, options: { ignoreCase: boolean }) {
    this.#ignoreCase = options.ignoreCase;
    this.#rules = text
      .replace(/^\ufeff/, "")
      .split(/\r?\n/)
      .flatMap((line) => parseRule(line, options) ?? []);
  }

  /** Undefined when the file says nothing of the path. What an ignored folder holds is ignored. */
  test(path: string): Verdict {
    const folder = path.slice(0, path.lastIndexOf("/", path.length - 2) + 1);
    if (folder && this.#testFolder(folder) === "ignored") return "ignored";
    const isFolder = path.endsWith("/");
    const name = isFolder ? path.slice(0, -1) : path;
    const letters = this.#ignoreCase ? name.toLowerCase() : name;
    const rule = this.#rules.findLast(
      ({ pattern, part, isForFolders }) =>
        letters.includes(part) && (isFolder || !isForFolders) && pattern.test(name),
    );
    return rule && (rule.isNegated ? "kept" : "ignored");
  }

  #testFolder(path: string): Verdict {
    if (!this.#folders.has(path)) this.#folders.set(path, this.test(path));
    return this.#folders.get(path);
  }
}

function parseRule(line: string, { ignoreCase }: { ignoreCase: boolean }): Rule | undefined {
  // A blank at the end counts only behind a backslash. The pattern begins where the blanks do: a long
  // row of them in the file of a cloned repository would else take minutes.
  const text = line.replace(/(?<=\\[ \t]|[^\\ \t]|^)[ \t]+$/, "");
  if (text === "" || text.startsWith("#") || text.length > longestPath) return undefined;
  const isNegated = text.startsWith("!");
  const path = isNegated ? text.slice(1) : text;
  const isForFolders = path.endsWith("/");
  const glob = isForFolders ? path.slice(0, -1) : path;
  // With a slash it counts from the file's own folder, else at any depth.
  const anchored = glob.includes("/") ? glob.replace(/^\//, "") : `**/${glob}`;
  const pattern = globToRegExp(anchored, { ignoreCase, matchHidden: true });
  const [plain = ""] = (ignoreCase ? glob.toLowerCase() : glob).split(/[[\\]/);
  const [part = ""] = plain.split(/[*?/]/).toSorted((a, b) => b.length - a.length);
  return { pattern, part, isNegated, isForFolders };
}
