// Finds things in the lines of a pnpm-workspace.yaml. The file is the user's: parsing it and
// writing it back would lose their comments and layout.

/** Line numbers; `end` is the first line after the range. */
export interface LineRange {
  start: number;
  end: number;
}

export interface Entry {
  line: number;
  key: string;
  value: string;
}

export function splitLines(content: string): string[] {
  const lines = content.split(/\r?\n/);
  return lines.at(-1) === "" ? lines.slice(0, -1) : lines;
}

/** Whether a line can be added at the margin: not to JSON, which is YAML too, or behind a document's end. */
export function isPlainMapping(lines: readonly string[]): boolean {
  const content = lines[0] === "---" ? lines.slice(1) : lines;
  const first = content.find((line) => /^\s*[^\s#]/.test(line));
  const isKnown = (line: string) => /^($|[\s#]|-\s|(["']?)[\w.-]+\2:($|\s))/.test(line);
  return !/^\s/.test(first ?? "") && content.every(isKnown);
}

/** The line "allowBuilds:" and what is indented below it. */
export function findSection(lines: readonly string[]): LineRange | null {
  const start = lines.findIndex((line) => /^(["']?)allowBuilds\1:\s*(#.*)?$/.test(line));
  if (start < 0) return null;
  const end = lines.findIndex((line, index) => index > start && /^[^\s#]/.test(line));
  return { start, end: end < 0 ? lines.length : end };
}

const entryPattern = /^\s+("(?:[^"\\]|\\.)*"|'[^']*'|[^\s:#][^:#]*):\s*(.*?)\s*(?:#.*)?$/;

export function sectionEntries(lines: readonly string[]): Entry[] {
  const section = findSection(lines);
  if (!section) return [];
  return lines.slice(section.start, section.end).flatMap((text, offset) => {
    const [, key, value = ""] = entryPattern.exec(text) ?? [];
    return key === undefined ? [] : { line: section.start + offset, key: readKey(key), value };
  });
}

function readKey(text: string): string {
  const key = text.trim();
  return key.startsWith('"') ? String(JSON.parse(key)) : key.replace(/^'(.*)'$/, "$1");
}

export function writeKey(packageName: string): string {
  return /^[\w./-]+$/.test(packageName) ? packageName : JSON.stringify(packageName);
}

/** How far the section's entries are indented: YAML allows no other indentation beside it. */
export function sectionIndentation(lines: readonly string[]): string {
  const [first] = sectionEntries(lines);
  return (first && /^\s+/.exec(lines[first.line] ?? "")?.[0]) || "  ";
}

export function hasTopLevelKey(lines: readonly string[], key: string): boolean {
  const pattern = new RegExp(`^(["']?)${key}\\1:($|\\s|#)`);
  return lines.some((line) => pattern.test(line));
}
