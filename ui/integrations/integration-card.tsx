import { type ReactNode, useId } from "react";
import { Card } from "#ui/kit/card.tsx";

interface IntegrationCardProps {
  title: ReactNode;
  description?: ReactNode;
  /** Stand at the right of the title. */
  actions?: ReactNode;
  children?: ReactNode;
}

/** The frame of one panel, on the details page or in the configure mode. */
export function IntegrationCard({ title, description, actions, children }: IntegrationCardProps) {
  const titleId = useId();
  return (
    <Card role="region" aria-labelledby={titleId} className="flex shrink-0 flex-col gap-3 p-4">
      <div>
        <div className="flex flex-wrap items-center justify-between gap-2">
          <h2 id={titleId} className="flex min-w-0 items-center gap-2 text-title">
            {title}
          </h2>
          <div className="flex items-center gap-1.5">{actions}</div>
        </div>
        {description && <p className="mt-1 text-2">{description}</p>}
      </div>
      {children}
    </Card>
  );
}
