import type { ReactNode } from "react";
import { cn } from "./cn.ts";

interface EmptyStateProps {
  icon?: ReactNode;
  title: ReactNode;
  /** One small button that leads on. */
  action?: ReactNode;
  className?: string;
  /** One line that says what would stand here. */
  children?: ReactNode;
}

export function EmptyState({ icon, title, action, className, children }: EmptyStateProps) {
  return (
    <div
      className={cn(
        "flex flex-col items-center gap-1 px-4 py-6 text-center text-balance",
        className,
      )}
    >
      {icon && <span className="mb-1 text-3 icon-20">{icon}</span>}
      <div className="font-semibold">{title}</div>
      {children && <div className="text-small text-2">{children}</div>}
      {action && <div className="mt-2">{action}</div>}
    </div>
  );
}
