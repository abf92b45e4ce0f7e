import { type ReactNode, useState } from "react";
import { cn } from "./cn.ts";

interface CollapseProps {
  open: boolean;
  id?: string;
  className?: string;
  children: ReactNode;
}

/**
 * Slides its content open and shut. The content is built when it first opens and stays built, so an
 * editor inside keeps its text.
 */
export function Collapse({ open, id, className, children }: CollapseProps) {
  const [wasOpen, setWasOpen] = useState(open);
  if (open && !wasOpen) setWasOpen(true);
  return (
    <div
      id={id}
      inert={!open}
      className={cn(
        "grid transition-[grid-template-rows,opacity] duration-slide ease-slide",
        open ? "grid-rows-[1fr] opacity-100" : "grid-rows-[0fr] opacity-0",
      )}
    >
      {/* The margin leaves room for the focus outline of what stands at an edge. */}
      <div className="flow-root min-h-0 min-w-0 overflow-clip [overflow-clip-margin:3px]">
        {wasOpen && <div className={className}>{children}</div>}
      </div>
    </div>
  );
}
