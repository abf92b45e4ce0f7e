// Some classes tell only what happens to an element at the moment: that it is open, or that something
// is dragged over it.
const seen = new Set<string>();

export function watchStateClasses(signal: AbortSignal): void {
  const observer = new MutationObserver((changes) => changes.forEach(note));
  signal.addEventListener("abort", () => observer.disconnect());
  observer.observe(document, {
    subtree: true,
    attributeFilter: ["class"],
    attributeOldValue: true,
  });
}

function note({ target, oldValue }: MutationRecord): void {
  const before = new Set(oldValue?.split(/\s+/));
  const { classList } = target as Element;
  for (const name of [...before, ...classList])
    if (before.has(name) !== classList.contains(name)) seen.add(name);
}

/** Those that were there before the recording began are known by their names only. */
export const isStateClass = (name: string): boolean =>
  seen.has(name) || /hover|focus|active/i.test(name);
