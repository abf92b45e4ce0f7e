import { isRecord } from "#bridge/shared/json.ts";

/** Access to nested records by a list of keys. */
export type KeyPath = readonly string[];
export type PlainRecord = Record<string, unknown>;

/** The record in which the last key of the path stands, or would stand. */
export function parentOf(record: PlainRecord, path: KeyPath): PlainRecord | undefined {
  let parent: unknown = record;
  for (const key of path.slice(0, -1)) {
    if (!isRecord(parent) || !Object.hasOwn(parent, key)) return undefined;
    parent = parent[key];
  }
  return isRecord(parent) ? parent : undefined;
}

/** True also when the last key stands there without a value. */
export function hasPath(record: PlainRecord, path: KeyPath): boolean {
  const parent = parentOf(record, path);
  return parent !== undefined && Object.hasOwn(parent, lastKey(path));
}

export function valueAt(record: PlainRecord, path: KeyPath): unknown {
  return hasPath(record, path) ? parentOf(record, path)?.[lastKey(path)] : undefined;
}

/** Does nothing where the path has no parent record. */
export function setValueAt(record: PlainRecord, path: KeyPath, value: unknown): void {
  const parent = parentOf(record, path);
  if (parent) parent[lastKey(path)] = value;
}

export function removeAt(record: PlainRecord, path: KeyPath): void {
  const parent = parentOf(record, path);
  if (parent) delete parent[lastKey(path)];
}

function lastKey(path: KeyPath): string {
  return path.at(-1) ?? "";
}
