/** A tree that was parsed from a file. */
export interface WithSource {
  /** The file's bytes. Passed back with the tree, they preserve all that the tree does not show. */
  source?: Uint8Array;
  /**
   * Marks the written file as made by a tool, which may then write it anew. One without a `source` always
   * is; an editor's changes end it.
   */
  isSealed?: boolean;
}

/** A node that was parsed from a file. Spread it when editing, so that its origin is kept. */
export interface WithSourceId {
  /** Where the node is in the tree's `source`. Opaque outside the codec. */
  sourceId?: string;
  /** For a new paragraph, row or cell of a document: the `sourceId` of the one that it looks like. */
  like?: string;
}
