/*
 * Keeps the blocks of an open document as React state, while typed text stays in the elements of a
 * shared map, outside that state. Inserting, removing and restyling replace the block list and
 * raise an edit counter. Saving merges blocks and elements into a tree, writes it over IPC and
 * records which count was written.
 */
import { useMutation } from "@tanstack/react-query";
import { useCallback, useState } from "react";
import { flushSync } from "react-dom";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showSuccess } from "#ui/shell/toasts/toasts.tsx";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { showSaveFailure } from "../office-file.tsx";
import {
  createBlock,
  type DocxBlock,
  type InsertedKind,
  type ParagraphLook,
  readBlocks,
} from "./blocks.ts";
import { type Areas, writeDocument } from "./write-document.ts";

/** The id of a table cell begins with that of its table. */
const holdsArea = ({ id }: DocxBlock, areaId?: string) =>
  areaId === id || areaId?.startsWith(`${id}-`);

export function useDocument({ appId, filePath }: ViewedFile, tree: DocumentTree) {
  const [blocks, setBlocks] = useState(() => readBlocks(tree));
  // One map for the life of the hook. Changing it renders nothing, so typing has to be reported
  // through `markChanged`.
  const [areas] = useState<Areas>(() => new Map());
  // Counted, so that what is edited during a save stays unsaved.
  const [edits, setEdits] = useState(0);
  const [savedEdits, setSavedEdits] = useState(0);
  const markChanged = useCallback(() => setEdits((count) => count + 1), []);

  /** Inserts after the block that holds the area, else at the end. */
  const insert = useCallback(
    (kind: InsertedKind, areaId?: string) => {
      // Section 0 is provisional: the updater below takes the section of the block in front.
      const block = createBlock(kind, 0);
      // The new block must be rendered before its area can be looked up and focused.
      flushSync(() =>
        setBlocks((all) => {
          // Without a match, -1 + 1 is 0, which falls through to the length. Of three blocks, a
          // match at index 1 inserts at 2, none at 3.
          const index = all.findIndex((one) => holdsArea(one, areaId)) + 1 || all.length;
          return all.toSpliced(index, 0, {
            ...block,
            sectionIndex: all[index - 1]?.sectionIndex ?? 0,
          });
        }),
      );
      areas.get(block.id)?.focus();
      markChanged();
    },
    [areas, markChanged],
  );

  const remove = useCallback(
    (id: string) => {
      setBlocks((all) => (all.length > 1 ? all.filter((block) => block.id !== id) : all));
      markChanged();
    },
    [markChanged],
  );

  function setLook(id: string, change: Partial<ParagraphLook>) {
    setBlocks((all) =>
      all.map((block) =>
        block.id === id && "look" in block
          ? { ...block, look: { ...block.look, ...change } }
          : block,
      ),
    );
    markChanged();
  }

  const { mutate: save, isPending: isSaving } = useMutation({
    mutationFn: async () => {
      const document = writeDocument(tree, blocks, areas);
      await ipcClient.office.writeDocxFile({ appId, relPath: filePath, document });
      // The count from the render that started the save: if it was 3 and typing makes it 4
      // meanwhile, 3 is recorded and the document stays dirty.
      return edits;
    },
    onSuccess: (written) => {
      setSavedEdits(written);
      showSuccess("Document saved");
    },
    onError: showSaveFailure,
  });

  return {
    blocks,
    areas,
    isDirty: edits !== savedEdits,
    isSaving,
    markChanged,
    insert,
    remove,
    setLook,
    save,
  };
}
