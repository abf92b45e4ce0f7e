/** Up to two letters that stand for a name. */
export function initialsOf(name: string): string {
  const [first, second] = name.split(/[-_\s]+/).filter(Boolean);
  if (!first) return "??";
  const letters = second ? firstLetter(first) + firstLetter(second) : first.slice(0, 2);
  return letters.toUpperCase();
}

const firstLetter = (text: string): string => /^./u.exec(text)?.[0] ?? "";
