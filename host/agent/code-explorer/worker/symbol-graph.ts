export type GraphNodeKind =
  | "file"
  | "class"
  | "interface"
  | "function"
  | "method"
  | "variable"
  | "property"
  | "type"
  | "enum";

export interface GraphNode {
  kind: GraphNodeKind;
  name: string;
  qualifiedName: string;
  /** Relative to the app, with forward slashes. */
  filePath: string;
  startLine: number;
  endLine: number;
  /**
   * What it contains, calls, imports, refers to, extends or implements, and what does so to it.
   * Scores spread along all of these alike, so neither kind nor direction is kept.
   */
  neighbors: Set<GraphNode>;
}

/** The declarations of an app and their uses. It holds nothing of the compiler's programs. */
export interface SymbolGraph {
  /** The app's source files, as absolute paths. */
  fileNames: Set<string>;
  /** Every declaration, in the order of the sources. Files are reached only as neighbors. */
  symbols: GraphNode[];
}
