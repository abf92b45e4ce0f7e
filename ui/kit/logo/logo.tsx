import { cn } from "../cn.ts";

/** The mark of the product, as it stands in the title bar. */
export function Logo({ className }: { className?: string }) {
  return (
    <span
      aria-hidden
      className={cn(
        "grid size-chip shrink-0 place-items-center rounded-1 bg-current text-1",
        className,
      )}
    >
      <svg viewBox="0 0 20 20" className="size-full text-paper" fill="none" stroke="currentColor">
        <path strokeWidth="1.8" d="M5.4 14.5V6l4.6 4.4L14.6 6v8.5" />
      </svg>
    </span>
  );
}
