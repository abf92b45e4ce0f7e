import { useMemo, useState } from "react";
import { withEntry } from "#ui/base/state/collections.ts";
import type { FileTreeNode } from "./tree-nodes.ts";

export type Expansion = ReturnType<typeof useExpansion>;

/** Which folders are open. Those of the first `openLevels` levels are until the user closes them. */
export function useExpansion(openLevels: number) {
  const [chosen, setChosen] = useState<ReadonlyMap<string, boolean>>(new Map());
  return useMemo(() => {
    const isExpanded = ({ path, level }: FileTreeNode) => chosen.get(path) ?? level < openLevels;
    const toggle = (folder: FileTreeNode) =>
      setChosen(withEntry(chosen, folder.path, !isExpanded(folder)));
    return { isExpanded, toggle };
  }, [chosen, openLevels]);
}
