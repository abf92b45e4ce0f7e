// Some classes tell only what happens to an element at the moment: that it is open, or that something
// is dragged over it.
const seen = new Set<string>();

export function watchStateClasses(signal: AbortSignal): void {
  const observer = new MutationObserver((changes) => {
    for (const name of changes.flatMap(changedClasses)) seen.add(name);
  });
  signal.addEventListener("abort", () => observer.disconnect());
  observer.observe(document, {
    subtree: true,
    attributeFilter: ["class"],
    attributeOldValue: true,
  });
}

/** Those that an element has lost or got. */
export function changedClasses({ target, oldValue }: MutationRecord): string[] {
  const before = new Set(oldValue?.match(/\S+/g));
  const { classList } = target as Element;
  return [...before, ...classList].filter((name) => before.has(name) !== classList.contains(name));
}

/** Those that were there before the recording began are known by their names only. */
export const isStateClass = (name: string): boolean =>
  seen.has(name) || /hover|focus|active/i.test(name);
