import { flushSync } from "react-dom";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import { EditSession } from "../edit-session.ts";
import {
  createBlock,
  type DocxBlock,
  type InsertedKind,
  type ParagraphLook,
  readBlocks,
} from "./blocks.ts";
import { type Areas, writeDocument } from "./write-document.ts";

interface DocumentState {
  blocks: DocxBlock[];
  /** Counted, so that what is edited during a save stays unsaved. */
  edits: number;
  savedEdits: number;
  isSaving: boolean;
}

/** The id of a table cell begins with that of its table. */
const holdsArea = ({ id }: DocxBlock, areaId?: string) =>
  areaId === id || areaId?.startsWith(`${id}-`);

export class DocumentSession extends EditSession<DocumentState> {
  readonly areas: Areas = new Map();
  readonly #tree: DocumentTree;
  readonly #onSave: (document: DocumentTree) => Promise<unknown>;

  constructor(tree: DocumentTree, onSave: (document: DocumentTree) => Promise<unknown>) {
    super({ blocks: readBlocks(tree), edits: 0, savedEdits: 0, isSaving: false });
    this.#tree = tree;
    this.#onSave = onSave;
  }

  get isDirty(): boolean {
    return this.state.edits !== this.state.savedEdits;
  }

  markChanged(blocks = this.state.blocks): void {
    this.set({ blocks, edits: this.state.edits + 1 });
  }

  /** Inserts after the block that holds the area, else at the end. */
  insert(kind: InsertedKind, areaId?: string): void {
    const { blocks } = this.state;
    const index = blocks.findIndex((one) => holdsArea(one, areaId)) + 1 || blocks.length;
    const block = createBlock(kind, blocks[index - 1]?.sectionIndex ?? 0);
    flushSync(() => this.markChanged(blocks.toSpliced(index, 0, block)));
    this.areas.get(block.id)?.focus();
  }

  remove(id: string): void {
    const { blocks } = this.state;
    this.markChanged(blocks.length > 1 ? blocks.filter((block) => block.id !== id) : blocks);
  }

  setLook(id: string, change: Partial<ParagraphLook>): void {
    this.markChanged(
      this.state.blocks.map((block) =>
        block.id === id && "look" in block
          ? { ...block, look: { ...block.look, ...change } }
          : block,
      ),
    );
  }

  protected async write(): Promise<string> {
    const { blocks, edits } = this.state;
    await this.#onSave(writeDocument(this.#tree, blocks, this.areas));
    this.set({ savedEdits: edits });
    return "Document saved";
  }
}
