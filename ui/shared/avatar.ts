/** Up to two letters that stand for a name. */
export function initialsOf(name: string): string {
  const [first, second] = name.split(/[\p{Pd}_\s]+/u).filter(Boolean);
  if (!first) return "??";
  const letters = second ? match(/^./u, first) + match(/^./u, second) : match(/^..?/u, first);
  return letters.toUpperCase();
}

const match = (start: RegExp, text: string): string => start.exec(text)?.[0] ?? "";
