/*
 * Draws a large button that offers one choice, with an icon tile, a title, an optional badge and a
 * text below. It only lays out the content; clicks, disabling and the busy state go through to
 * `Button` with the remaining props.
 */
import type { ReactNode } from "react";
import { Badge } from "./badge.tsx";
import { Button, type ButtonProps } from "./button.tsx";
import { Tile } from "./tile.tsx";
import { useKitTexts } from "./texts.ts";

interface OptionButtonProps extends Omit<ButtonProps, "variant" | "size" | "title"> {
  icon: ReactNode;
  title: string;
  isRecommended?: boolean;
  /** What the option leads to. */
  children: ReactNode;
}

/** A way on from a dialog: a click takes it at once. */
export function OptionButton({
  icon,
  title,
  isRecommended,
  children,
  ...props
}: OptionButtonProps) {
  const texts = useKitTexts();
  // `busy` is read here but also passed on in `props`: the tile gives way while it is set.
  return (
    <Button
      className="h-auto w-full justify-start gap-3 p-3 text-left font-normal whitespace-normal"
      {...props}
    >
      {!props.busy && <Tile>{icon}</Tile>}
      <span className="min-w-0 flex-1">
        <span className="flex flex-wrap items-center gap-2 font-medium">
          {title}
          {isRecommended && <Badge>{texts.recommended}</Badge>}
        </span>
        <span className="block text-small wrap-anywhere text-2">{children}</span>
      </span>
    </Button>
  );
}
