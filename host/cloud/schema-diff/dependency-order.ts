import type { SchemaObject, SchemaObjectName } from "./model.ts";
import { identifiersOf, inLocaleOrder, objectIdentifier, qualifiedName } from "./names.ts";

interface Ordering<T> {
  /** Dependencies on objects outside the list are ignored. */
  dependenciesOf: (object: T) => SchemaObjectName[];
  /** Creating needs dependencies first, dropping dependents. */
  first: "dependencies" | "dependents";
  /** Among objects that are free to go next these win; otherwise the locale order decides. */
  isPreferred?: (object: T) => boolean;
}

/** A topological sort whose result does not depend on the order of its input. */
export function sortByDependencies<T extends SchemaObject>(
  objects: T[],
  { dependenciesOf, first, isPreferred = () => true }: Ordering<T>,
): T[] {
  const known = identifiersOf(objects);
  const waiting = new Map(
    inLocaleOrder(objects).map((object) => [
      objectIdentifier(object),
      { object, waitsFor: new Set<string>() },
    ]),
  );
  for (const [id, { object }] of waiting) {
    for (const dependency of dependenciesOf(object).map(qualifiedName)) {
      if (!known.has(dependency) || dependency === id) continue;
      if (first === "dependencies") waiting.get(id)?.waitsFor.add(dependency);
      else waiting.get(dependency)?.waitsFor.add(id);
    }
  }

  const sorted: T[] = [];
  while (waiting.size > 0) {
    const ready = [...waiting.values()].filter(({ waitsFor }) => waitsFor.size === 0);
    const pick = ready.find(({ object }) => isPreferred(object)) ?? ready[0];
    if (!pick) throw new Error(`cycle detected: ${describeCycle(waiting)}`);
    const id = objectIdentifier(pick.object);
    waiting.delete(id);
    for (const { waitsFor } of waiting.values()) waitsFor.delete(id);
    sorted.push(pick.object);
  }
  return sorted;
}

function describeCycle(waiting: Map<string, { waitsFor: Set<string> }>): string {
  const entries = [...waiting];
  const vertices = [...waiting.keys()].toSorted();
  const edges = entries
    .flatMap(([id, { waitsFor }]) => [...waitsFor].map((source) => `${source}->${id}`))
    .toSorted();
  const incoming = entries.map(([id, { waitsFor }]) => `${id}:${waitsFor.size}`);
  return `vertices=[${vertices.join(", ")}], edges=[${edges.join(", ")}], incoming=[${incoming.join(", ")}]`;
}
