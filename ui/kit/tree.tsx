import { type ComponentProps, type KeyboardEvent, type ReactNode, useRef } from "react";
import { Chevron } from "./chevron.tsx";
import { cn } from "./cn.ts";

interface TreeProps {
  "aria-label": string;
  className?: string;
  /** `TreeRow`s in the order in which they show; a closed folder's rows are left out. */
  children: ReactNode;
}

/** One stop of the Tab key; arrows walk the rows, open and close them. */
export function Tree({ className, children, ...props }: TreeProps) {
  const tree = useRef<HTMLDivElement>(null);

  const onKeyDown = (event: KeyboardEvent) => {
    const row = event.target as HTMLElement;
    if (row.role !== "treeitem" || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === "Tab") letFocusPass(event.currentTarget as HTMLElement);
    const step = stepFor(event.key, rowsOf(tree.current), row);
    if (!step) return;
    event.preventDefault();
    if (step === "click") row.click();
    else step.focus();
  };

  return (
    <div
      ref={tree}
      role="tree"
      tabIndex={0}
      className={cn("outline-none", className)}
      onKeyDown={onKeyDown}
      onFocus={(event) => {
        if (event.target !== tree.current) return;
        const rows = rowsOf(tree.current);
        (rows.find((row) => row.ariaSelected === "true") ?? rows[0])?.focus();
      }}
      {...props}
    >
      {children}
    </div>
  );
}

/** The tree hands its focus to a row, so Shift+Tab out of a row would come back to it. */
function letFocusPass(tree: HTMLElement): void {
  tree.tabIndex = -1;
  setTimeout(() => (tree.tabIndex = 0));
}

const rowsOf = (tree: HTMLElement | null): HTMLElement[] => [
  ...(tree?.querySelectorAll<HTMLElement>("[role=treeitem]") ?? []),
];

/** What a key does in a row: a click on it, the row to go to, or nothing. */
function stepFor(key: string, rows: HTMLElement[], row: HTMLElement) {
  const at = rows.indexOf(row);
  const level = (other?: HTMLElement) => Number(other?.ariaLevel ?? 0);
  switch (key) {
    case "Enter":
    case " ":
      return "click";
    case "ArrowDown":
      return rows[at + 1];
    case "ArrowUp":
      return rows[at - 1];
    case "Home":
      return rows[0];
    case "End":
      return rows.at(-1);
    case "ArrowRight":
      if (row.ariaExpanded === "false") return "click";
      return level(rows[at + 1]) > level(row) ? rows[at + 1] : undefined;
    case "ArrowLeft":
      if (row.ariaExpanded === "true") return "click";
      return rows.slice(0, at).findLast((other) => level(other) < level(row));
    default:
      return undefined;
  }
}

interface TreeRowProps extends ComponentProps<"div"> {
  /** 0 at the top. */
  level: number;
  /** Whether a folder is open; leave it out for a leaf. */
  expanded?: boolean;
  selected?: boolean;
  /** Turn it off in a narrow tree whose icons show which folders are open. */
  hasChevron?: boolean;
  icon?: ReactNode;
  /** Marks and buttons at the right end. */
  trailing?: ReactNode;
  /** Opens or closes a folder, or chooses a leaf. */
  onClick: () => void;
}

export function TreeRow({
  level,
  expanded,
  selected = false,
  hasChevron = true,
  icon,
  trailing,
  className,
  style,
  children,
  ...props
}: TreeRowProps) {
  return (
    <div
      role="treeitem"
      tabIndex={-1}
      aria-level={level + 1}
      aria-expanded={expanded}
      aria-selected={selected}
      className={cn(
        "group relative flex h-slim items-center gap-1.5 rounded-2 pr-2 icon-14 select-none hover:bg-hover focus-visible:-outline-offset-2",
        selected && "index-mark bg-select hover:bg-select",
        className,
      )}
      style={{
        paddingLeft: `calc(var(--spacing-2) + ${level} * var(--spacing-mark))`,
        ...style,
      }}
      {...props}
    >
      {hasChevron && expanded === undefined && <span className="w-3 shrink-0" />}
      {hasChevron && expanded !== undefined && <Chevron open={expanded} className="icon-12" />}
      {icon && <span className="text-3">{icon}</span>}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {trailing}
    </div>
  );
}
