import type { SchemaObject } from "../model.ts";
import { readParts } from "./parts.ts";
import { Reading, type SchemaSelection } from "./reading.ts";
import { readRelations } from "./relations.ts";
import type { CatalogRows } from "./rows.ts";
import { readOthers, readRoutines, readTypes } from "./types.ts";

export type Catalog = Map<string, SchemaObject>;

/** Returns the objects of the selected schemas, each with what it needs, by their ids. */
export function toCatalog(rows: CatalogRows, selection: SchemaSelection): Catalog {
  const reading = new Reading(rows, selection);
  readOthers(reading);
  readTypes(reading);
  readRoutines(reading);
  readRelations(reading);
  readParts(reading);
  connect(reading);
  return reading.objects;
}

/** Deletes the dependent with what it depends on: "auto", "internal" and those of partitions. */
const togetherKinds = new Set(["a", "i", "P", "S"]);

function connect({ rows, objects, idsByAddress }: Reading): void {
  // What an object consists of, such as the array type of a type, or belongs to: an extension.
  const owners = new Map<string, string>();
  for (const { object, kind, uses } of rows.dependencies)
    if (kind === "i" || kind === "e") owners.set(object, uses);

  const resolve = (address: string): string | undefined => {
    const id = idsByAddress.get(address);
    if (id) return id;
    const owner = owners.get(address);
    if (owner) return resolve(owner);
    return address.endsWith(" 0") ? undefined : resolve(address.replace(/\d+$/, "0"));
  };

  for (const { object, kind, uses } of rows.dependencies) {
    const [from, to] = [resolve(object), resolve(uses)];
    const dependent = from && objects.get(from);
    const needed = to && objects.get(to);
    if (!dependent || !needed || from === to) continue;
    // These have objects of their own: partitions and the owners of sequences.
    if (dependent.kind === "sequence" && needed.kind === "column") continue;
    if (dependent.kind === "table" && needed.kind === "table") continue;
    const goesWith = togetherKinds.has(kind) || dependent.uses.get(to) === true;
    dependent.uses.set(to, goesWith);
  }
}
