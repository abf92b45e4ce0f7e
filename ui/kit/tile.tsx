import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { type Hue, hueColor } from "./hue.ts";

interface TileProps {
  hue?: Hue;
  className?: string;
  /** An icon. */
  children: ReactNode;
}

/** The small square that holds the icon of a card. */
export function Tile({ hue, className, children }: TileProps) {
  return (
    <span
      className={cn(
        "grid size-control shrink-0 place-items-center rounded-2 bg-select text-2 icon-16",
        className,
      )}
      style={hue && { color: hueColor(hue) }}
    >
      {children}
    </span>
  );
}
