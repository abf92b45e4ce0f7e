import { type ReactNode, useId, useState } from "react";
import { Chevron } from "./chevron.tsx";
import { cn } from "./cn.ts";
import { Collapse } from "./collapse.tsx";

interface CollapsibleProps {
  title: ReactNode;
  /** Stands beside the title. */
  description?: ReactNode;
  /** Leave it out and the section keeps its own state, from `defaultOpen` on. */
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Small icon buttons at the right of the title. */
  actions?: ReactNode;
  /** `sidebar` heads a list of rows, `page` a part of a page, `card` a part of a card. */
  variant?: "page" | "card" | "sidebar";
  className?: string;
  children: ReactNode;
}

const looks = {
  page: { head: "h-bar", body: "pt-2 pb-6 pl-chip" },
  card: { head: "h-control", body: "py-2 pr-1 pl-chip" },
  sidebar: { head: "h-control text-2", body: undefined },
};

export function Collapsible({
  title,
  description,
  open: controlled,
  defaultOpen = false,
  onOpenChange,
  actions,
  variant = "page",
  className,
  children,
}: CollapsibleProps) {
  const panelId = useId();
  const [own, setOwn] = useState(defaultOpen);
  const open = controlled ?? own;
  const toggle = () => {
    setOwn(!open);
    onOpenChange?.(!open);
  };
  const inPage = variant !== "sidebar";
  return (
    <section className={className}>
      <div className={cn("flex items-center gap-1", looks[variant].head)}>
        <button
          type="button"
          aria-expanded={open}
          aria-controls={panelId}
          onClick={toggle}
          className={cn(
            "flex h-control min-w-0 flex-1 items-center rounded-2 text-left font-semibold hover:text-1",
            inPage ? "gap-2 icon-12" : "gap-1 pl-1 text-small icon-12",
          )}
        >
          <Chevron open={open} />
          <span className="truncate">{title}</span>
          {description && (
            <span className="min-w-0 flex-1 truncate text-small font-normal text-2">
              {description}
            </span>
          )}
        </button>
        {actions}
      </div>
      <Collapse id={panelId} open={open} className={looks[variant].body}>
        {children}
      </Collapse>
    </section>
  );
}
