// Cells hold collections that are replaced, never changed. Where nothing changes these functions
// return the given collection itself, so that nobody who reads the cell renders again.

export function keepItems<T>(list: readonly T[], isKept: (item: T) => boolean): readonly T[] {
  const kept = list.filter(isKept);
  return kept.length === list.length ? list : kept;
}

export function keepMembers<T>(set: ReadonlySet<T>, isKept: (member: T) => boolean) {
  const kept: ReadonlySet<T> = new Set([...set].filter(isKept));
  return kept.size === set.size ? set : kept;
}

export function withMember<T>(set: ReadonlySet<T>, member: T): ReadonlySet<T> {
  return set.has(member) ? set : new Set([...set, member]);
}

export function withoutMember<T>(set: ReadonlySet<T>, member: T): ReadonlySet<T> {
  return keepMembers(set, (other) => other !== member);
}

export function withEntry<K, V>(map: ReadonlyMap<K, V>, key: K, value: V): ReadonlyMap<K, V> {
  return map.has(key) && map.get(key) === value ? map : new Map([...map, [key, value]]);
}

export function withoutEntry<K, V>(map: ReadonlyMap<K, V>, key: K): ReadonlyMap<K, V> {
  return map.has(key) ? new Map([...map].filter(([other]) => other !== key)) : map;
}
