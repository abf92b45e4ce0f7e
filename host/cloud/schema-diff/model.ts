// The objects of one database as plain data. Definitions, types and expressions are texts as the
// server printed them; an empty text stands for "none".

export interface SchemaObjectName {
  schemaName: string;
  /** Quoted. That of a function or procedure ends in its argument list. */
  escapedName: string;
}

export interface NamedSchema {
  kind: "namedSchema";
  name: string;
}

export interface Extension {
  kind: "extension";
  name: SchemaObjectName;
  version: string;
}

export interface Enum {
  kind: "enum";
  name: SchemaObjectName;
  labels: string[];
}

export interface SequenceOptions {
  startValue: bigint;
  increment: bigint;
  maxValue: bigint;
  minValue: bigint;
  cacheSize: bigint;
  cycle: boolean;
}

export interface ColumnIdentity extends SequenceOptions {
  type: "a" | "d";
}

export interface Column {
  kind: "column";
  name: string;
  type: string;
  collation: SchemaObjectName | null;
  default: string;
  isGenerated: boolean;
  generationExpression: string;
  isNullable: boolean;
  identity: ColumnIdentity | null;
}

export interface CheckConstraint {
  kind: "checkConstraint";
  name: string;
  expression: string;
  isValid: boolean;
  isInheritable: boolean;
  dependsOnFunctions: SchemaObjectName[];
}

export interface Policy {
  kind: "policy";
  escapedName: string;
  isPermissive: boolean;
  appliesTo: string[];
  cmd: "*" | "r" | "a" | "w" | "d";
  checkExpression: string;
  usingExpression: string;
  dependsOnFunctions: SchemaObjectName[];
}

export interface TablePrivilege {
  kind: "tablePrivilege";
  /** Empty for PUBLIC. */
  grantee: string;
  privilege: string;
  isGrantable: boolean;
}

export interface Table {
  kind: "table";
  name: SchemaObjectName;
  columns: Column[];
  checkConstraints: CheckConstraint[];
  policies: Policy[];
  privileges: TablePrivilege[];
  replicaIdentity: "d" | "n" | "f" | "i";
  rlsEnabled: boolean;
  rlsForced: boolean;
  partitionKeyDef: string;
  parentTable: SchemaObjectName | null;
  forValues: string;
}

interface IndexConstraint {
  type: "p" | "u";
  escapedConstraintName: string;
  constraintDef: string;
  isLocal: boolean;
}

export interface Index {
  kind: "index";
  name: string;
  owningRelName: SchemaObjectName;
  /** Table, partitioned table or materialized view. */
  owningRelKind: "r" | "p" | "m";
  /** The key columns, without expressions. */
  columns: string[];
  isInvalid: boolean;
  isUnique: boolean;
  isExclusion: boolean;
  constraint: IndexConstraint | null;
  getIndexDefStmt: string;
  parentIdx: SchemaObjectName | null;
}

export interface ForeignKeyConstraint {
  kind: "foreignKeyConstraint";
  escapedName: string;
  owningTable: SchemaObjectName;
  foreignTable: SchemaObjectName;
  constraintDef: string;
  isValid: boolean;
}

export interface Sequence extends SequenceOptions {
  kind: "sequence";
  name: SchemaObjectName;
  owner: { tableName: SchemaObjectName; columnName: string } | null;
  type: string;
}

export interface SqlFunction {
  kind: "function";
  name: SchemaObjectName;
  functionDef: string;
  returnType: string;
  language: string;
  dependsOnFunctions: SchemaObjectName[];
}

export interface Procedure {
  kind: "procedure";
  name: SchemaObjectName;
  def: string;
}

export interface Trigger {
  kind: "trigger";
  escapedName: string;
  owningTable: SchemaObjectName;
  functionName: SchemaObjectName;
  getTriggerDefStmt: string;
  isConstraint: boolean;
}

export interface ViewFields {
  name: SchemaObjectName;
  viewDefinition: string;
  outputColumns: { name: string; type: string }[];
  options: Record<string, string>;
  tableDependencies: { name: SchemaObjectName; columns: string[] }[];
}

export interface View extends ViewFields {
  kind: "view";
}

export interface MaterializedView extends ViewFields {
  kind: "materializedView";
  tablespace: string;
}

export interface PostgresSchema {
  namedSchemas: NamedSchema[];
  extensions: Extension[];
  enums: Enum[];
  tables: Table[];
  indexes: Index[];
  foreignKeyConstraints: ForeignKeyConstraint[];
  sequences: Sequence[];
  functions: SqlFunction[];
  procedures: Procedure[];
  triggers: Trigger[];
  views: View[];
  materializedViews: MaterializedView[];
}

export type SchemaObject =
  | PostgresSchema[keyof PostgresSchema][number]
  | Column
  | CheckConstraint
  | Policy
  | TablePrivilege;
