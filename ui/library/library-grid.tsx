/*
 * Lays out library items as cards in as many equal columns as fit.
 */
import type { ReactNode } from "react";
import { LibraryItemCard } from "./library-item-card.tsx";
import type { LibraryItem } from "./library-items.ts";

interface LibraryGridProps {
  items?: readonly LibraryItem[];
  /** Cards of other kinds, after the items. */
  children?: ReactNode;
}

export function LibraryGrid({ items = [], children }: LibraryGridProps) {
  // The key joins type and id, so a theme and a prompt with the same id do not clash.
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(min(280px,100%),1fr))] gap-4">
      {items.map((item) => (
        <LibraryItemCard key={`${item.type}:${item.data.id}`} item={item} />
      ))}
      {children}
    </div>
  );
}
