import { flushSync } from "react-dom";
import { isMostlyRightToLeft } from "#bridge/shared/office/direction.ts";
import type { Numbering } from "#bridge/shared/office/clause-numbers.ts";
import type { DocumentTree, Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { collectOfficeText, officeTextLines } from "#bridge/shared/office/text.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { EditSession } from "../edit-session.ts";
import { followLine, followOffset } from "../follow-text.ts";
import { commit, type History, type HistoryStep, startHistory } from "../history.ts";
import {
  type Caret,
  type CaretPath,
  copyContent,
  cutBehindCaret,
  placeCaret,
  readCaret,
  readCaretOffset,
  showContent,
} from "./area-content.ts";
import {
  bodyOf,
  cellId,
  createBlock,
  type DocxBlock,
  emptyRowLike,
  type InsertedKind,
  isTextBlock,
  isTitleAbove,
  type ParagraphLook,
  readBlocks,
  type TableBlock,
} from "./blocks.ts";
import { isBlank } from "./note-signs.ts";
import { joinParagraphs, likeParagraph, readRuns, showRuns, textOf, withRuns } from "./runs.ts";
import { type Areas, textOfCell, writeDocument } from "./write-document.ts";

interface Snapshot {
  blocks: DocxBlock[];
  /** What was typed, by area. An area that is missing shows what it did at first. */
  contents: ReadonlyMap<string, Node>;
  /** Where the caret was before and after the edit that led here. */
  before?: Caret;
  after?: Caret;
  /** Further typing of this kind belongs to the same edit. */
  typing?: string;
}

/** The blocks as the page shows them. */
export const withTypedText = ({ blocks, contents }: Snapshot): DocxBlock[] =>
  blocks.map((block) => {
    const content = contents.get(block.id);
    if (!content || !isTextBlock(block)) return block;
    return { ...block, paragraph: withRuns(block.paragraph, readRuns(content.childNodes)) };
  });

interface DocumentOptions {
  onSave: (document: DocumentTree) => Promise<unknown>;
  encode: (document: DocumentTree) => Promise<string>;
  /** The document holds edits that are not in the file. */
  isEdited: boolean;
}

interface DocumentState {
  history: History<Snapshot>;
  /** The snapshot that is in the file. What is edited during a save stays unsaved. */
  saved: Snapshot;
  isSaving: boolean;
}

/** The id of a table cell begins with that of its table. */
export const holdsArea = ({ id }: DocxBlock, areaId?: string): boolean =>
  areaId === id || (areaId?.startsWith(`${id}-`) ?? false);

interface AreaText {
  areaId: string;
  text: string;
}

/** All areas with their texts, to find one in another reading of the file. Breaks of lines are no text there. */
const readAreaTexts = (blocks: DocxBlock[], areas?: Areas): AreaText[] =>
  blocks.flatMap((block) => {
    const asText = (areaId: string, read: () => string) => ({
      areaId,
      text: (areas?.get(areaId)?.textContent ?? read()).replaceAll(/\s/g, ""),
    });
    if (isTextBlock(block)) return asText(block.id, () => textOf(block.paragraph));
    if (block.kind !== "table") return [];
    return block.table.rows.flatMap(({ cells }, row) =>
      cells.map((cell, col) => asText(cellId(block, row, col), () => textOfCell(cell))),
    );
  });

/** Where the caret was in the earlier reading of the file. */
interface ResumedCaret {
  areaId: string;
  path?: CaretPath;
  offset: number;
  text: string;
  /** On the screen. */
  top: number;
}

export class DocumentSession extends EditSession<DocumentState> {
  readonly areas: Areas = new Map();
  /** By which a pasted note is known to be of this document. */
  readonly id = crypto.randomUUID();
  /** Whether most of the text runs so. */
  readonly isRightToLeft: boolean;
  readonly #tree: DocumentTree;
  readonly #options: DocumentOptions;
  /** New text takes its font, size and distances: the page shows none of them, so nobody would miss them. */
  #body: Paragraph | undefined;
  /** What each area showed before it was edited. */
  readonly #originals = new Map<string, Node>();
  #caret: Caret | undefined;
  /** The paragraph of the file that was cut last. */
  #cut: { text: string; sourceId: string; areaId: string } | undefined;
  #resumedCaret: ResumedCaret | undefined;
  /** The area that has to be in the page for `restoreCaret`. */
  resumedAreaId: string | undefined;

  constructor(tree: DocumentTree, options: DocumentOptions) {
    const opened: Snapshot = { blocks: readBlocks(tree), contents: new Map() };
    const saved = options.isEdited ? { ...opened } : opened;
    super({ history: startHistory(opened), saved, isSaving: false });
    this.#tree = tree;
    this.isRightToLeft = isMostlyRightToLeft(collectOfficeText(tree.sections).join(" "));
    this.#options = options;
  }

  /** What the footnote or endnote with this sign says. */
  readNote(sign: string): string {
    const note = this.#tree.margins?.find((margin) => margin.sign === sign);
    return officeTextLines(note?.children).join(" ").trim();
  }

  get isDirty(): boolean {
    return this.present !== this.state.saved;
  }

  get blocks(): DocxBlock[] {
    return this.present.blocks;
  }

  get numbering(): Numbering | undefined {
    return this.#tree.numbering;
  }

  get present(): Snapshot {
    return this.state.history.present;
  }

  resume({ areas, blocks }: this, focused: Element | null): void {
    const [focusedId, area] = [...areas].find(([, one]) => one === focused) ?? [];
    if (!area) return;
    const [before, after] = [readAreaTexts(blocks, areas), readAreaTexts(this.blocks)];
    const [old, next] = [before, after].map((all) => all.map(({ text }) => text));
    const index = before.findIndex(({ areaId }) => areaId === focusedId);
    const areaId = after[followLine(old!, next!, index)]?.areaId;
    if (!areaId) return;
    const { top } = area.getBoundingClientRect();
    const offset = readCaretOffset(area);
    this.#resumedCaret = { areaId, path: readCaret(area), offset, text: area.textContent, top };
    this.resumedAreaId = areaId;
  }

  /** To be called once the areas are in the page. */
  restoreCaret(): void {
    const caret = this.#resumedCaret;
    const area = this.areas.get(caret?.areaId ?? "");
    this.#resumedCaret = undefined;
    if (!caret || !area?.isConnected) return;
    const text = area.textContent;
    if (text === caret.text) placeCaret(area, caret.path);
    else placeCaret(area, followOffset(caret.text, text, caret.offset));
    // What was added or deleted above must not move the text from under his eyes.
    const moved = area.getBoundingClientRect().top - caret.top;
    area.closest("article")?.parentElement?.scrollBy({ top: moved, behavior: "instant" });
  }

  /** To be called before an area changes. */
  noteCaret(areaId: string): void {
    const area = this.areas.get(areaId);
    if (!area) return;
    if (!this.#originals.has(areaId)) this.#originals.set(areaId, copyContent(area));
    this.#caret = { areaId, path: readCaret(area) };
  }

  /** To be called after an area changed. Letters of one word are one edit. */
  noteTyping(areaId: string, { inputType = "", data = "" }: Partial<InputEvent> = {}): void {
    // What is pasted comes as a longer text.
    const isLetter = inputType === "insertText" && data?.length === 1;
    const isTyping = isLetter || /^(insertCompositionText|delete(?!ByCut)\w+)$/.test(inputType);
    const typing = isTyping ? `${inputType} ${areaId}` : undefined;
    const { typing: earlier, after, before } = this.present;
    const isSamePlace = JSON.stringify(after) === JSON.stringify(this.#caret);
    const goesOn = typing !== undefined && typing === earlier && isSamePlace && data !== " ";
    const contents = this.#contentsWith(areaId);
    // Each line of a pasted text is an event, and the first has seen them all: an undo would change nothing.
    const [shown, content] = [this.present.contents, contents].map((all) => all.get(areaId));
    if (shown?.isEqualNode(content ?? null)) return;
    const path = readCaret(this.areas.get(areaId)!);
    const blocks = this.#blocksAfter(areaId, inputType);
    const next = { blocks, contents, typing, after: { areaId, path } };
    const { history } = this.state;
    if (goesOn && this.present !== this.state.saved)
      this.set({ history: { ...history, present: { ...next, before }, future: [] } });
    else this.set({ history: commit(history, { ...next, before: this.#caret }) });
  }

  #blocksAfter(areaId: string, inputType: string): DocxBlock[] {
    const { blocks } = this;
    const block = blocks.find(({ id }) => id === areaId);
    const text = this.#shownIn(areaId);
    const { sourceId, hasObjects } = block && isTextBlock(block) ? block.paragraph : {};
    if (inputType === "deleteByCut" && !text && sourceId && !hasObjects) {
      const before = this.present.contents.get(areaId) ?? this.#originals.get(areaId);
      this.#cut = { text: before?.textContent?.trim() ?? "", sourceId, areaId };
    }
    return this.#withMoved(blocks, block, text);
  }

  #shownIn(areaId: string): string {
    return this.areas.get(areaId)?.textContent.trim() ?? "";
  }

  /**
   * A paragraph of the file that is cut and pasted stays the same one, with its notes and its name, whatever is typed
   * into it later, and whatever is typed in its old place.
   */
  #withMoved(blocks: DocxBlock[], block: DocxBlock | undefined, text: string): DocxBlock[] {
    if (!text || text !== this.#cut?.text || !block || !isTextBlock(block)) return blocks;
    const { follows: _follows, ...paragraph } = block.paragraph;
    if (paragraph.hasObjects || paragraph.restOf) return blocks;
    const { sourceId, areaId } = this.#cut;
    const old = blocks.find((each) => isTextBlock(each) && each.paragraph.sourceId === sourceId);
    // It was pasted before, or the cut was taken back.
    if (old && (old.id !== areaId || this.#shownIn(old.id) === text)) return blocks;
    return blocks.map((each) => {
      if (each === block) return { ...block, paragraph: { ...paragraph, sourceId } };
      return each === old && isTextBlock(each)
        ? { ...each, paragraph: likeParagraph(each.paragraph, []) }
        : each;
    });
  }

  /** Returns where the caret belongs. */
  travel(step: HistoryStep): Caret | undefined {
    const { history } = this.state;
    const left = history.present;
    const travelled = step(history);
    const { present } = travelled;
    if (present === left) return undefined;
    for (const id of new Set([...left.contents.keys(), ...present.contents.keys()])) {
      const content = present.contents.get(id) ?? this.#originals.get(id);
      const area = this.areas.get(id);
      if (area && content && content !== left.contents.get(id)) showContent(area, content);
    }
    this.set({ history: travelled });
    return history.past.at(-1) === present ? left.before : present.after;
  }

  get #bodyLook(): Paragraph {
    return (this.#body ??= bodyOf(this.blocks));
  }

  #createBlock(kind: InsertedKind, sectionIndex: number, runs: Run[] = []): DocxBlock {
    return createBlock(kind, sectionIndex, likeParagraph(this.#bodyLook, runs));
  }

  /** Inserts after the block that holds the area, else at the end. */
  insert(kind: InsertedKind, areaId?: string): void {
    const { blocks } = this;
    const index = blocks.findIndex((one) => holdsArea(one, areaId)) + 1 || blocks.length;
    const block = this.#createBlock(kind, blocks[index - 1]?.sectionIndex ?? 0);
    this.#commit(blocks.toSpliced(index, 0, block), { areaId: block.id });
  }

  /** At the end of the table, with the looks of the row above. */
  addRow(block: TableBlock): void {
    const last = block.table.rows.at(-1)!;
    const rows = [...block.table.rows, emptyRowLike(last)];
    const longer = { ...block, table: { ...block.table, rows } };
    this.#caret = { areaId: cellId(block, rows.length - 2, last.cells.length - 1) };
    this.#commit(
      this.blocks.map((one) => (one.id === block.id ? longer : one)),
      { areaId: cellId(block, rows.length - 1, 0) },
    );
  }

  /**
   * Replaces the selection in a paragraph by lines, each of which begins a new paragraph but the
   * first. What stood behind the caret goes with the last.
   */
  splitAtCaret(id: string, lines: Run[][]): void {
    const index = this.blocks.findIndex((block) => block.id === id);
    const block = this.blocks[index];
    const area = this.areas.get(id);
    if (!area || !block || !isTextBlock(block)) return;
    this.noteCaret(id);
    const [first = [], last = []] = [lines[0], lines.at(-1)];
    const [firstLength, lastLength] = [first, last].map(
      (runs) => textOf({ children: runs }).length,
    );
    const rest = cutBehindCaret(area, showRuns(first));
    const behind = readRuns(rest.childNodes);
    const written = lines.map((line, at): Run[] => [
      ...(at === 0 ? readRuns(area.childNodes) : line),
      ...(at === lines.length - 1 ? behind : []),
    ]);
    const isHeading = block.look.headingLevel > 0 || isTitleAbove(block.paragraph, this.#bodyLook);
    const before = area.textContent.slice(0, area.textContent.length - firstLength!).trim();
    const behindText = textOf({ children: behind });
    const isPasted = before === this.#cut?.text;
    const isTypedBefore = before && behindText && !isPasted && this.#wasWhole(id, behindText);
    // With all of its text behind the caret, the paragraph of the file stays below the new ones. References to a
    // clause would else lead to the one that was typed before it.
    const isBelow = behind.length > 0 && (before === "" || isPasted || isTypedBefore);
    if (isBelow) area.replaceChildren(showRuns(last), rest);
    const added = (isBelow ? written.slice(0, -1) : written.slice(1)).map((runs, at, all) => {
      const isRest = !isBelow && at === all.length - 1 && behind.length > 0;
      const { sourceId, restOf = sourceId } = block.paragraph;
      const origin = isRest && { restOf };
      const created = this.#createBlock("paragraph", block.sectionIndex, runs);
      if (!isTextBlock(created)) return created;
      // What follows a heading is plain. A text, address or list goes on.
      return isHeading && !((isRest || isTypedBefore) && !lastLength)
        ? { ...created, paragraph: { ...created.paragraph, ...origin } }
        : {
            ...created,
            look: block.look,
            paragraph: { ...likeParagraph(block.paragraph, runs), ...origin },
          };
    });
    const after = {
      areaId: isBelow ? id : (added.at(-1)?.id ?? id),
      path: lastLength || [0],
    };
    const blocks = this.blocks.toSpliced(isBelow ? index : index + 1, 0, ...added);
    // Who pastes a clause before another one presses Enter behind it.
    const moved = isPasted && isBelow ? this.#withMoved(blocks, added[0], before) : blocks;
    this.#commit(moved, after, this.#contentsWith(id));
  }

  /** Whether the area once held this text alone, so that what stands before it was written later. */
  #wasWhole(id: string, text: string): boolean {
    const contents = this.state.history.past.map((one) => one.contents.get(id));
    return [this.#originals.get(id), ...contents].some(
      (content) => content && textOf({ children: readRuns(content.childNodes) }) === text,
    );
  }

  /** Joins a paragraph with the one before or after it. Returns whether it did. */
  join(id: string, towards: "before" | "after"): boolean {
    const { blocks } = this;
    const index = blocks.findIndex((block) => block.id === id) + (towards === "after" ? 1 : 0);
    const [previous, block] = [blocks[index - 1], blocks[index]];
    if (!previous || !block || !isTextBlock(previous) || !isTextBlock(block)) return false;
    const [target, area] = [this.areas.get(previous.id), this.areas.get(block.id)];
    if (!target || !area || previous.sectionIndex !== block.sectionIndex) return false;
    const { sourceId, hasObjects } = block.paragraph;
    if (isBlank(area) && !hasObjects) {
      this.remove(block.id);
      return true;
    }
    if (isBlank(target) && sourceId) {
      if (!previous.paragraph.hasObjects) this.remove(previous.id, "after");
      return !previous.paragraph.hasObjects;
    }
    // Its rest would have to be in two paragraphs.
    if (blocks.some((each) => sourceId && isTextBlock(each) && each.paragraph.restOf === sourceId))
      return false;
    this.noteCaret(previous.id);
    this.noteCaret(block.id);
    this.noteCaret(id);
    const caret = this.#caret;
    // The page does not show a last line break, until something follows it.
    if (target.lastChild?.nodeName === "BR") target.lastChild.remove();
    const path = [target.childNodes.length];
    target.append(...area.cloneNode(true).childNodes);
    const joined = {
      ...previous,
      paragraph: {
        ...joinParagraphs(previous.paragraph, block.paragraph),
        ...(hasObjects && { hasObjects }),
      },
    };
    this.#caret = caret;
    const after = { areaId: previous.id, path };
    this.#commit(blocks.toSpliced(index - 1, 2, joined), after, this.#contentsWith(previous.id));
    return true;
  }

  /** The last block stays. The caret goes to the paragraph before, or the one after. */
  remove(id: string, towards: "before" | "after" = "before"): void {
    const { blocks } = this;
    if (blocks.length === 1) return;
    const index = blocks.findIndex((block) => block.id === id);
    const [before, after] = [
      blocks.slice(0, index).findLast(isTextBlock),
      blocks.slice(index + 1).find(isTextBlock),
    ];
    const next = towards === "before" ? (before ?? after) : (after ?? before);
    this.#caret = { areaId: id };
    const path = next === after ? [0] : undefined;
    this.#commit(blocks.toSpliced(index, 1), next && { areaId: next.id, path });
  }

  setLook(id: string, change: Partial<ParagraphLook>): void {
    const blocks = this.blocks.map((block) =>
      block.id === id && isTextBlock(block)
        ? { ...block, look: { ...block.look, ...change } }
        : block,
    );
    this.noteCaret(id);
    this.#commit(blocks, this.#caret);
  }

  #contentsWith(areaId: string): ReadonlyMap<string, Node> {
    const area = this.areas.get(areaId);
    const { contents } = this.present;
    return area ? new Map(contents).set(areaId, copyContent(area)) : contents;
  }

  #commit(blocks: DocxBlock[], after?: Caret, contents = this.present.contents): void {
    const next = { blocks, contents, before: this.#caret, after };
    flushSync(() => this.set({ history: commit(this.state.history, next) }));
    const area = after && this.areas.get(after.areaId);
    if (area?.isConnected) placeCaret(area, after?.path);
  }

  encode(): Promise<string> {
    return this.#options.encode(this.#write());
  }

  #write(): DocumentTree {
    return writeDocument(this.#tree, this.blocks, this.areas);
  }

  protected async write(): Promise<Phrase> {
    const { present } = this.state.history;
    await this.#options.onSave(this.#write());
    this.set({ saved: present });
    return this.#tree.marksChanges
      ? phrase("home:files.office.documentSavedUnmarked")
      : phrase("home:files.office.documentSaved");
  }
}
