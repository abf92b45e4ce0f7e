/// <reference lib="dom" />

/** A word in an editable place, which can be replaced so that the user can undo it. */
export interface EditableWord {
  /**
   * The word as it stood at lookup; `replace` does not update it.
   */
  text: string;
  replace(text: string): void;
}

/**
 * An input without a type attribute is a text field too. Other inputs, such as passwords, end in
 * null.
 */
const spelledFields = "textarea, input:not([type]), input:is([type=text], [type=search])";
/**
 * "don't" is one word; quotes around a word and digits stay outside.
 */
const words = /[\p{L}\p{M}]+(?:['’][\p{L}\p{M}]+)*/gu;

export function wordAtPoint(x: number, y: number): EditableWord | null {
  const place = document.caretPositionFromPoint(x, y);
  if (!place) return null;
  const { offsetNode: node, offset } = place;
  if (node instanceof Element && node.matches(spelledFields)) {
    const field = node as HTMLInputElement | HTMLTextAreaElement;
    return wordIn(field.value, offset, (start, end) => {
      field.focus();
      field.setSelectionRange(start, end);
    });
  }
  if (!(node instanceof Text) || !node.parentElement?.isContentEditable) return null;
  return wordIn(node.data, offset, (start, end) =>
    getSelection()?.setBaseAndExtent(node, start, node, end),
  );
}

function wordIn(
  text: string,
  offset: number,
  select: (start: number, end: number) => void,
): EditableWord | null {
  // Both ends count: in "cat dog" offset 3 still finds "cat" and 4 finds "dog". A separator lies
  // between matches, so two never compete.
  const word = [...text.matchAll(words)].find(
    ({ index, 0: found }) => index <= offset && offset <= index + found.length,
  );
  if (!word) return null;
  return {
    text: word[0],
    // Uses the offsets of the lookup, so the text must not have changed since.
    replace(replacement) {
      select(word.index, word.index + word[0].length);
      // Editors learn of the new selection after this task.
      setTimeout(() => document.execCommand("insertText", false, replacement));
    },
  };
}
