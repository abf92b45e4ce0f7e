import { type ReactNode, useId, useState } from "react";
import { Chevron } from "./chevron.tsx";
import { cn } from "./cn.ts";
import { Collapse } from "./collapse.tsx";

interface CollapsibleProps {
  title: ReactNode;
  /** Leave it out and the section keeps its own state, from `defaultOpen` on. */
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Small icon buttons at the right of the title. */
  actions?: ReactNode;
  /** `sidebar` heads a list of rows, `page` a part of a page. */
  variant?: "page" | "sidebar";
  className?: string;
  children: ReactNode;
}

export function Collapsible({
  title,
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
  const inPage = variant === "page";
  return (
    <section className={className}>
      <div className={cn("flex items-center gap-1", inPage ? "h-bar" : "h-control text-2")}>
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
        </button>
        {actions}
      </div>
      <Collapse id={panelId} open={open} className={inPage ? "pt-2 pb-6 pl-chip" : undefined}>
        {children}
      </Collapse>
    </section>
  );
}
