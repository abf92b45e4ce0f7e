import { Fragment, type ReactNode } from "react";

/**
 * A text with elements inside its sentence. `Open <link>the settings</link> first` takes
 * `{ link: (words) => <WebLink ...>{words}</WebLink> }`; what has no words of its own is `<age></age>`.
 */
export function richText(
  text: string,
  elements: Record<string, (words: string) => ReactNode>,
): ReactNode[] {
  const pieces = text.split(/<(\w+)>(.*?)<\/\1>/s);
  return pieces.flatMap((piece, index) => {
    if (index % 3 === 0) return piece;
    if (index % 3 === 2) return [];
    const element = elements[piece];
    // A value of the text may look like an element.
    const words = pieces[index + 1] ?? "";
    return <Fragment key={index}>{element?.(words) ?? `<${piece}>${words}</${piece}>`}</Fragment>;
  });
}
