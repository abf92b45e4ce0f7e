import { escapeRegExp } from "#bridge/shared/escaping.ts";

interface GlobOptions {
  ignoreCase?: boolean;
  /** Wildcards also stand for the dot that hides a file. */
  matchHidden?: boolean;
}

/** A star, a question mark, a class or an escaped character; anything else stands for itself. */
const tokens = /\*+|\?|\[([!^]?)(\]?(?:\\.|[^\]\\/])*)\]|\\(.)|[^]/gsu;

/** No path is longer. */
const longestGlob = 4096;

/**
 * A glob as a regular expression for paths with forward slashes. It is never slow: projects from
 * elsewhere bring globs, and the usual translation of "*a*a*a*b" can take hours. Here a star takes
 * the first place that fits and never tries another. None could do better, since whatever stands
 * between two stars has a fixed length.
 */
export function globToRegExp(
  glob: string,
  { ignoreCase = false, matchHidden = false }: GlobOptions = {},
): RegExp {
  if (glob.length > longestGlob) return /(?!)/;
  let places = 0;
  const atFirst = (pattern: string) => {
    const name = `place${++places}`;
    return `(?=(?<${name}>${pattern}))\\k<${name}>`;
  };
  const visible = matchHidden ? "" : String.raw`(?!\.)`;

  const translateName = (name: string): string => {
    const parts = [""];
    for (const [token, negation, members, escaped] of name.matchAll(tokens)) {
      if (token.startsWith("*")) parts.push("");
      else if (token === "?") parts[parts.length - 1] += "[^/]";
      else if (members)
        parts[parts.length - 1] += `(?!/)[${negation && "^"}${escapeClass(members)}]`;
      else parts[parts.length - 1] += escapeRegExp(escaped ?? token);
    }
    const [first = "", ...later] = parts;
    const last = later.pop();
    const start = /^[*?[]/.test(name) ? visible + first : first;
    if (last === undefined) return start;
    const between = later.filter(Boolean).map((part) => atFirst(`[^/]*?${part}`));
    return `${start}${between.join("")}[^/]*${last}`;
  };

  // The names between two "**", which stand for any number of folders.
  const runs: string[][] = [[]];
  for (const name of glob.split("/")) {
    if (name === "**") runs.push([]);
    else runs.at(-1)?.push(translateName(name));
  }
  const [start = [], ...others] = runs;
  const end = others.pop();
  const folder = `${visible}[^/]+/`;
  const source = [
    ...start.map((name) => `${name}/`),
    ...others
      .filter((names) => names.length > 0)
      .map((names) => atFirst(`(?:${folder})*?${names.join("/")}/`)),
    end && `(?:${folder})*${end.length > 0 ? end.join("/") : `${visible}[^/]+`}`,
  ].join("");
  try {
    return new RegExp(`^${end ? source : source.slice(0, -1)}$`, ignoreCase ? "iu" : "u");
  } catch {
    // Such as the class "[z-a]", in which no character is.
    return /(?!)/;
  }
}

/** Within a class only ranges keep a meaning. */
const escapeClass = (members: string) =>
  members.replace(/\\(.)|[\]^[]/gsu, (sign, escaped = sign) =>
    /[\\\]^[-]/.test(escaped) ? `\\${escaped}` : escaped,
  );

const maxAlternatives = 200;

/** The globs that "src/{a,b}/*.{js,ts}" stands for. Braces multiply, so there is an end to them. */
export function expandBraces(glob: string): string[] {
  if (glob.length > longestGlob) return [glob];
  const globs: string[] = [];
  const waiting = [glob];
  while (waiting.length > 0 && globs.length + waiting.length <= maxAlternatives) {
    const next = waiting.pop() ?? "";
    const [braces, choices] = /\{([^{}]*,[^{}]*)\}/.exec(next) ?? [];
    if (!braces || choices === undefined) globs.push(next);
    else waiting.push(...choices.split(",").map((choice) => next.replace(braces, () => choice)));
  }
  return [...new Set([...globs, ...waiting])];
}
