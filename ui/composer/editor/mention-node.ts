import {
  $create,
  $createLineBreakNode,
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $getSelection,
  $getState,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  $setState,
  createState,
  type EditorConfig,
  type LexicalNode,
  type RootNode,
  TextNode,
} from "lexical";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import {
  encodeMentions,
  findMentionQuery,
  type MentionQuery,
  type MentionTarget,
  type TextPiece,
} from "./mention-encoding.ts";

const encodingState = createState("encoding", {
  parse: (value) => (typeof value === "string" ? value : ""),
});

/** A chip: it shows a name, is deleted as a whole and stands for an encoding. */
export class MentionNode extends TextNode {
  override $config() {
    return this.config("mention", { extends: TextNode });
  }

  override createDOM(config: EditorConfig): HTMLElement {
    const element = super.createDOM(config);
    element.className = "rounded-1 bg-accent-wash px-0.5 py-px text-accent box-decoration-clone";
    element.dataset.mention = "";
    // Most are paths.
    element.dir = "ltr";
    element.spellcheck = false;
    return element;
  }
}

function $createNodes({ text, encoding }: TextPiece): LexicalNode[] {
  if (encoding)
    return [
      $setState($create(MentionNode), encodingState, encoding)
        .setTextContent(text)
        .setMode("token"),
    ];
  return text
    .split(/(\n)/)
    .filter(Boolean)
    .map((part) => (part === "\n" ? $createLineBreakNode() : $createTextNode(part)));
}

/** Replaces the editor's content and puts the cursor at its end. */
export function $setContent(pieces: readonly TextPiece[]): void {
  const paragraph = $createParagraphNode().splice(0, 0, pieces.flatMap($createNodes));
  $getRoot().clear().append(paragraph);
  paragraph.selectEnd();
}

/** Adds to the end of the editor's content and leaves the cursor where it is. */
export function $appendContent(pieces: readonly TextPiece[]): void {
  const paragraph = $getRoot().getLastChild();
  if ($isElementNode(paragraph)) paragraph.append(...pieces.flatMap($createNodes));
}

/** The editor's content in the form that is stored and sent. */
export function $getEncodedText(targets: readonly MentionTarget[]): string {
  const encode = (node: LexicalNode): string => {
    if (node instanceof MentionNode) return $getState(node, encodingState);
    if ($isElementNode(node)) return node.getChildren().map(encode).join("");
    return encodeMentions(node.getTextContent(), targets);
  };
  return $getRoot().getChildren().map(encode).join("\n\n");
}

/**
 * The first letter of the user decides, as with `dir="auto"`. For that the browser would read the whole text again
 * with each line that is pasted: twenty thousand numbers took it twenty seconds.
 */
export function $setDirection(root: RootNode): void {
  for (const paragraph of root.getChildren().filter($isElementNode)) {
    const texts = paragraph.getAllTextNodes().filter((node) => !(node instanceof MentionNode));
    const runsLeft = isRightToLeft(texts.map((node) => node.getTextContent()).join(""));
    const direction = runsLeft ? "rtl" : "ltr";
    if (paragraph.getDirection() !== direction) paragraph.setDirection(direction);
  }
}

const maxQueryLength = 100;

export function $getMentionQuery(): MentionQuery | null {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return null;
  const { offset } = selection.anchor;
  const node = selection.anchor.getNode();
  if (!$isTextNode(node) || !node.isSimpleText()) return null;
  const before = node.getTextContent().slice(Math.max(0, offset - maxQueryLength), offset);
  return findMentionQuery(before);
}

/** Puts a chip and a blank in place of the typed trigger and query. */
export function $completeMention(chip: Required<TextPiece>): void {
  const query = $getMentionQuery();
  const selection = $getSelection();
  if (!query || !$isRangeSelection(selection)) return;
  const { key, offset } = selection.anchor;
  selection.anchor.set(key, offset - query.text.length - 1, "text");
  selection.insertNodes([chip, { text: " " }].flatMap($createNodes));
}
