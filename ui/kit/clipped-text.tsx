import { type ReactNode, useState } from "react";
import { Button } from "./button.tsx";
import { useKitTexts } from "./texts.ts";

/** As many characters as a page lays out without a pause. */
const step = 50_000;

interface ClippedTextProps {
  text: string;
  /** Renders the part that is shown; plain text by default. */
  children?: (shown: string) => ReactNode;
}

/** A text of any length. Of a huge one the beginning shows, and more on request. */
export function ClippedText({ text, children = (shown) => shown }: ClippedTextProps) {
  const texts = useKitTexts();
  const [length, setLength] = useState(step);
  return (
    <>
      {children(text.slice(0, length))}
      {text.length > length && (
        <Button
          size="sm"
          className="my-1 flex font-sans not-italic"
          onClick={(event) => {
            event.stopPropagation();
            setLength(length * 2);
          }}
        >
          {texts.showMore}
        </Button>
      )}
    </>
  );
}
