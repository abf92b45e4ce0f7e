import { type PointerEvent, useState } from "react";
import { Virtuoso } from "react-virtuoso";
import { objectKey } from "#ui/kit/object-key.ts";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { ConsoleEntryRow } from "./entry-row.tsx";
import { useStickToBottom } from "./use-stick-to-bottom.ts";

const components = {
  ScrollSeekPlaceholder: ({ height }: { height: number }) => (
    <div style={{ height }} className="flex items-center px-3">
      <Skeleton className="w-full" />
    </div>
  ),
};

interface ConsoleListProps {
  entries: readonly ConsoleEntry[];
  showsType: boolean;
  /** False renders every row, so that a test can read them all. */
  isVirtual: boolean;
}

/** Opens at its end, and follows new entries for as long as it is scrolled there. */
export default function ConsoleList({ entries, showsType, isVirtual }: ConsoleListProps) {
  const [expanded, setExpanded] = useState<ReadonlySet<ConsoleEntry>>(new Set());
  const [toggle] = useState(
    () => (entry: ConsoleEntry) =>
      setExpanded((set) => (set.has(entry) ? withoutMember(set, entry) : withMember(set, entry))),
  );
  // The list's own `followOutput` loses the end when many lines arrive at once.
  const { ref, isFollowing, onScroll } = useStickToBottom(100);
  /** What a press began on. In a flood, its row would be gone before the button is released. */
  const [held, setHeld] = useState<readonly ConsoleEntry[] | null>(null);
  function hold({ button }: PointerEvent) {
    if (button !== 0) return;
    setHeld(entries);
    const ended = new AbortController();
    const release = () => {
      ended.abort();
      // The click comes after this.
      setTimeout(() => setHeld(null));
    };
    for (const type of ["pointerup", "pointercancel"])
      addEventListener(type, release, { signal: ended.signal });
  }
  const renderRow = (_index: number, entry: ConsoleEntry) => (
    <ConsoleEntryRow
      key={objectKey(entry)}
      entry={entry}
      showsType={showsType}
      isExpanded={expanded.has(entry)}
      onToggleExpand={toggle}
    />
  );

  const scrollSeek = {
    // Not for our own jump to the end: the new lines would vanish for a moment.
    enter: (velocity: number) => !isFollowing() && Math.abs(velocity) > 1000,
    exit: (velocity: number) => Math.abs(velocity) < 100,
  };

  if (!isVirtual)
    return (
      <div className="min-h-0 flex-1 overflow-y-auto">
        {entries.map((entry, index) => renderRow(index, entry))}
      </div>
    );
  return (
    <Virtuoso
      className="min-h-0 flex-1"
      data={held ?? entries}
      computeItemKey={(_index, entry) => objectKey(entry)}
      itemContent={renderRow}
      defaultItemHeight={26}
      increaseViewportBy={500}
      scrollerRef={ref}
      onScroll={onScroll}
      onPointerDown={hold}
      components={components}
      scrollSeekConfiguration={scrollSeek}
    />
  );
}
