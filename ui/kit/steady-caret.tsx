import { Component, createRef, type ReactNode, type Ref } from "react";

interface Caret {
  text: string;
  places: number[];
}

/**
 * Keeps the caret beside its words when the text of a field changes while somebody types there, as when another
 * window adds a line. The browser would put it at the end, with all that is typed next.
 */
export class SteadyCaret extends Component<{
  children: (field: Ref<HTMLTextAreaElement>) => ReactNode;
}> {
  #field = createRef<HTMLTextAreaElement>();

  override getSnapshotBeforeUpdate(): Caret | null {
    const field = this.#field.current;
    if (!field || field !== document.activeElement) return null;
    return { text: field.value, places: [field.selectionStart, field.selectionEnd] };
  }

  override componentDidUpdate(_props: unknown, _state: unknown, caret: Caret | null): void {
    const field = this.#field.current;
    if (!field || !caret || caret.text === field.value) return;
    const [start = 0, end = 0] = caret.places.map((at) => placeIn(field.value, caret.text, at));
    field.setSelectionRange(start, end);
  }

  override render() {
    return this.props.children(this.#field);
  }
}

/** Where in a text the place is that a former text had there. */
function placeIn(text: string, former: string, at: number): number {
  const isAfterChange = text.endsWith(former.slice(at)) && !text.startsWith(former.slice(0, at));
  return isAfterChange ? text.length - (former.length - at) : at;
}
