/*
 * Lists matches by path and shortens the paths level by level until the list fits, adding up the
 * counts that fall under the same folder.
 */
import { fitLines } from "#bridge/shared/fit-lines.ts";

interface Counted {
  path: string;
  count: number;
}

/** Every path with its count or, where those are too many, the folders with theirs. */
export function listPathCounts(paths: Counted[], maxLength: number): string {
  const deepest = Math.max(...paths.map(({ path }) => path.split("/").length));
  for (let depth = deepest; ; depth--) {
    const counts = new Map<string, number>();
    for (const { path, count } of paths) {
      const parts = path.split("/");
      // At depth 2, src/a/x.ts with 3 and src/a/y.ts with 2 become "src/a/: 5", while src/b.ts
      // keeps its own line.
      const place = parts.length > depth ? `${parts.slice(0, depth).join("/")}/` : path;
      counts.set(place, (counts.get(place) ?? 0) + count);
    }
    const lines = Array.from(counts, ([place, count]) => `${place}: ${count}`);
    const fits = lines.join("\n").length <= maxLength;
    if (fits || depth === 1)
      return fitLines(lines, maxLength, (shown) => `... and ${lines.length - shown} more`);
  }
}
