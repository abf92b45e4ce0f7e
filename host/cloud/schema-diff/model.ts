// The objects of one database. With its keyword, the `target` of an object names it in SQL and in
// both databases alike. An object is "the same" in both if its fields are.

export interface Grant {
  privilege: string;
  /** Null for everybody. */
  grantee: string | null;
  isGrantable: boolean;
}

interface ObjectBase {
  target: string;
  /** What it needs, by id; true if it disappears together with that. */
  uses: Map<string, boolean>;
  /** Names that only one object of a database can have. */
  names?: string[];
  owner?: string;
  /** Null for the privileges that every new object has. */
  grants?: Grant[] | null;
  comments?: Record<string, string>;
  /** The object mentions something by a name that changes. */
  isOutdated?: boolean;
}

/** Statements create it, and whatever changes it creates it again. */
export interface DefinedObject extends ObjectBase {
  kind: "trigger" | "rule" | "policy" | "statistics" | "materializedView";
  definition: string[];
}

interface Schema extends ObjectBase {
  kind: "schema";
}

export interface Extension extends ObjectBase {
  kind: "extension";
  schema: string;
  version: string;
}

export interface EnumType extends ObjectBase {
  kind: "enum";
  labels: string[];
  /** For each label, how many it was created after, and one. */
  labelAges: number[];
  /** Those that were renamed or added since the type was created. */
  changedLabels: string[];
}

interface Attribute {
  name: string;
  type: string;
}

export interface CompositeType extends ObjectBase {
  kind: "composite";
  attributes: Attribute[];
}

export interface Domain extends ObjectBase {
  kind: "domain";
  baseType: string;
  isRequired: boolean;
  default: string | null;
  /** Definitions by name. */
  checks: Record<string, string>;
}

export interface Routine extends ObjectBase {
  kind: "function" | "procedure";
  definition: string;
  /** What CREATE OR REPLACE cannot change. */
  signature: string;
  language: string;
}

export interface Sequence extends ObjectBase {
  kind: "sequence";
  options: string[];
  increment: bigint;
  isUnlogged: boolean;
  /** The sequence always has the owner of its column's table. */
  isOwned: boolean;
}

/** Created, changed and dropped with its column. */
interface IdentitySequence extends ObjectBase {
  kind: "identitySequence";
}

/** The column that a sequence disappears with. */
export interface SequenceOwner extends ObjectBase {
  kind: "sequenceOwner";
  table: string;
  column: string;
}

export interface Table extends ObjectBase {
  kind: "table";
  isUnlogged: boolean;
  options: string[];
  hasRowSecurity: boolean;
  forcesRowSecurity: boolean;
  /** An index sets its own. */
  replicaIdentity: "DEFAULT" | "NOTHING" | "FULL" | "INDEX";
  partitionKey: string | null;
  /** Which rows belong to it, if it is a partition. */
  partitionRule: string | null;
  /** The parents of a table that inherits in the old style, without bounds. */
  inheritsFrom: string[];
  columns: string[];
}

export interface Column extends ObjectBase {
  kind: "column";
  table: string;
  name: string;
  position: number;
  type: string;
  collation: string | null;
  isRequired: boolean;
  identity: Identity | null;
  /** What rows have that are older than the column, unless that is its default. */
  valueBefore: string | null;
  /** The expression of a generated column. */
  generated: string | null;
  /** The column is generated when it is read, and stores nothing. */
  isVirtual: boolean;
  /** The column follows the same one of the table's parent. */
  isInherited: boolean;
  isPartitionKey: boolean;
  settings: ColumnSettings;
}

export interface Identity {
  increment: bigint;
  generation: "ALWAYS" | "BY DEFAULT";
  sequenceName: string;
  options: string[];
}

interface ColumnSettings {
  storage: string;
  /** What its type has. */
  usualStorage: string;
  compression: string;
  statistics: number;
  options: string[];
}

export interface Default extends ObjectBase {
  kind: "default";
  table: string;
  name: string;
  expression: string;
}

/** That a table is a partition of another. */
export interface Partition extends ObjectBase {
  kind: "partition";
  /** The partition's constraints and indexes. */
  parts: string[];
  parent: string;
  bound: string;
}

export interface Index extends ObjectBase {
  kind: "index";
  definition: string[];
  table: string;
  isPlain: boolean;
  uniqueness: Uniqueness | null;
}

/** What no two rows may have in common. */
export interface Uniqueness {
  table: string;
  keys: string[];
  /** Else rows without a value are never the same. */
  comparesNulls: boolean;
  condition: string | null;
}

/** That an index belongs to that of the partitioned table. */
export interface IndexPartition extends ObjectBase {
  kind: "indexPartition";
  parent: string;
}

export interface Constraint extends ObjectBase {
  kind: "constraint";
  definition: string[];
  table: string;
  isValid: boolean;
  isInherited: boolean;
  isPlain: boolean;
  uniqueness: Uniqueness | null;
  /** The expression of a check. */
  check: string | null;
  foreignKey: ForeignKey | null;
}

export interface ForeignKey {
  columns: string[];
  /** The last column is a time that several rows of the other table may cover together. */
  endsWithPeriod: boolean;
  foreignTable: string;
  foreignColumns: string[];
}

interface View extends ObjectBase {
  kind: "view";
  definition: string;
  columns: Attribute[];
}

export interface DefaultPrivileges extends ObjectBase {
  kind: "defaultPrivileges";
  role: string;
  /** Null for all schemas. */
  schema: string | null;
  objects: string;
}

/** The planner sees whether it exists, and can neither create nor change it. */
export interface OtherObject extends ObjectBase {
  kind: "other";
}

export type SchemaObject =
  | DefinedObject
  | Schema
  | Extension
  | EnumType
  | CompositeType
  | Domain
  | Routine
  | Sequence
  | IdentitySequence
  | SequenceOwner
  | Table
  | Column
  | Default
  | Partition
  | Index
  | IndexPartition
  | Constraint
  | View
  | DefaultPrivileges
  | OtherObject;

export type Kind = SchemaObject["kind"];

export type ObjectOfKind<K extends Kind, Any = SchemaObject> = Any extends { kind: infer Own }
  ? K extends Own
    ? Any
    : never
  : never;
