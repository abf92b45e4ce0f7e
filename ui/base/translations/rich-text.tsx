import { cloneElement, Fragment, type ReactElement, type ReactNode } from "react";

/**
 * A text with elements inside its sentence. `Open <link>the settings</link> first` takes
 * `{ link: <WebLink url={...} /> }`; what has no words of its own is `<age></age>`.
 */
export function richText(text: string, elements: Record<string, ReactElement>): ReactNode[] {
  const pieces = text.split(/<(\w+)>(.*?)<\/\1>/s);
  return pieces.flatMap((piece, index) => {
    if (index % 3 === 0) return piece;
    if (index % 3 === 2) return [];
    const element = elements[piece];
    const words = pieces[index + 1] ?? "";
    // A value of the text may look like an element.
    if (!element) return `<${piece}>${words}</${piece}>`;
    return <Fragment key={index}>{words ? cloneElement(element, {}, words) : element}</Fragment>;
  });
}
