import type { ComponentProps, ReactNode } from "react";
import { cn } from "./cn.ts";

const widths = { text: "max-w-2xl", home: "max-w-3xl", full: "" };

interface PageProps extends ComponentProps<"div"> {
  /** `text` for settings and forms, `full` for galleries. */
  width?: keyof typeof widths;
}

/** Fills the space of a route and scrolls. Everything in it shares one left edge. */
export function Page({ width = "text", className, children, ...props }: PageProps) {
  return (
    <div
      className="h-full overflow-y-auto bg-paper pt-3 pr-6 pb-8 pl-8 [scrollbar-gutter:stable]"
      {...props}
    >
      <div className={cn("mx-auto", widths[width], className)}>{children}</div>
    </div>
  );
}

interface PageHeaderProps {
  /** The button that leads back. */
  back?: ReactNode;
  /** A word in capitals over the title. */
  eyebrow?: ReactNode;
  /** A plain line over the title. */
  kicker?: ReactNode;
  title: ReactNode;
  /** A badge or status beside the title. */
  status?: ReactNode;
  description?: ReactNode;
  /** At the right of the title. */
  actions?: ReactNode;
  className?: string;
}

export function PageHeader({
  back,
  eyebrow,
  kicker,
  title,
  status,
  description,
  actions,
  className,
}: PageHeaderProps) {
  return (
    <>
      {/* The label of a ghost button meets the left edge of the page, not its padding. */}
      {back && <div className="-ml-2.5">{back}</div>}
      <header className={cn("mt-3 mb-6 flex flex-wrap items-end gap-3", className)}>
        <div className="min-w-0 flex-1">
          {eyebrow && (
            <div className="mb-1 flex items-center gap-1.5 text-micro font-semibold tracking-eyebrow text-3 uppercase icon-14">
              {eyebrow}
            </div>
          )}
          {kicker && <div className="text-small text-3">{kicker}</div>}
          <div className="flex flex-wrap items-baseline gap-x-3">
            <h1 className="text-display wrap-anywhere">{title}</h1>
            {status}
          </div>
          {description && <p className="text-2">{description}</p>}
        </div>
        {actions && <div className="flex gap-2">{actions}</div>}
      </header>
    </>
  );
}

interface PageSectionProps extends Omit<ComponentProps<"section">, "title"> {
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
}

/** A titled part of a page; its content, often `SettingRow`s, stands under a line. */
export function PageSection({
  title,
  description,
  actions,
  className,
  children,
  ...props
}: PageSectionProps) {
  return (
    <section className={cn("mb-8", className)} {...props}>
      <div className="flex items-end gap-3">
        <div className="min-w-0 flex-1">
          <h2 className="text-title">{title}</h2>
          {description && <p className="text-2">{description}</p>}
        </div>
        {actions}
      </div>
      <div className="mt-3 border-t border-line-2">{children}</div>
    </section>
  );
}
