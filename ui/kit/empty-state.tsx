import type { ReactNode } from "react";
import { cn } from "./cn.ts";

interface EmptyStateProps {
  icon?: ReactNode;
  /** Of a text with several sentences the first one is the title. */
  title: ReactNode;
  /** One small button that leads on. */
  action?: ReactNode;
  className?: string;
  /** One line that says what would stand here. */
  children?: ReactNode;
}

function splitTitle(title: ReactNode): [lead: ReactNode, others?: string] {
  if (typeof title !== "string") return [title];
  const end = title.search(/(?<=\. |。)./);
  return end > 0 ? [title.slice(0, end), title.slice(end)] : [title];
}

export function EmptyState({ icon, title, action, className, children }: EmptyStateProps) {
  const [lead, others] = splitTitle(title);
  return (
    <div
      className={cn(
        "flex flex-col items-center gap-1 px-4 py-6 text-center text-balance",
        className,
      )}
    >
      {icon && <span className="mb-1 text-3 icon-20">{icon}</span>}
      <div>
        <div className="font-semibold">{lead}</div>
        {others && <div className="mt-1 text-small text-2">{others}</div>}
      </div>
      {children && <div className="text-small text-2">{children}</div>}
      {action && <div className="mt-2">{action}</div>}
    </div>
  );
}
