import type { ReactNode } from "react";
import { cn } from "#ui/kit/cn.ts";
import { openExternalUrl } from "./open-external-url.ts";

interface WebLinkProps {
  url: string;
  className?: string;
  /** Absent for an element of `richText`, which puts its words in. */
  children?: ReactNode;
}

/** Opens in the system's browser. No anchor, for which the window would show an address bubble. */
export function WebLink({ url, className, children }: WebLinkProps) {
  return (
    <button
      type="button"
      role="link"
      className={cn("text-left wrap-anywhere text-accent hover:underline", className)}
      onClick={() => openExternalUrl(url)}
    >
      {children}
    </button>
  );
}
