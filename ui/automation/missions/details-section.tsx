/*
 * Gives the mission details a labelled section with a heading row and an optional action, plus a
 * divided list to put inside it.
 */
import type { ReactNode } from "react";

interface DetailsSectionProps {
  title: string;
  description?: string;
  action?: ReactNode;
  children: ReactNode;
}

export function DetailsSection({ title, description, action, children }: DetailsSectionProps) {
  return (
    <section aria-label={title}>
      <div className="flex items-end gap-3 border-b border-line-2 pb-1.5">
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">{title}</h3>
          {description && <p className="text-small text-2">{description}</p>}
        </div>
        {action}
      </div>
      {children}
    </section>
  );
}

/** A list whose children are `li`s. */
export function Rows({ children }: { children: ReactNode }) {
  // The padding applies to direct children only, so a wrapper around the `li`s would take it in
  // their place.
  return <ul className="divide-y wrap-anywhere *:py-2">{children}</ul>;
}
