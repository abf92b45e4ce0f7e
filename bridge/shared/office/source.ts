/** A tree that was parsed from a file. */
export interface WithSource {
  /** The file's bytes. Passed back with the tree, they preserve all that the tree does not show. */
  source?: Uint8Array;
}

/** A node that was parsed from a file. Spread it when editing, so that its origin is kept. */
export interface WithSourceId {
  /** Where the node is in the tree's `source`. Opaque outside the codec. */
  sourceId?: string;
}
