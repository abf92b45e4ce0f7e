import { cn } from "./cn.ts";

interface AvatarProps {
  /** One or two letters. */
  initials: string;
  className?: string;
}

/** Stands for an app or a person that has no picture. The name stands beside it. */
export function Avatar({ initials, className }: AvatarProps) {
  return (
    <span
      aria-hidden
      className={cn(
        "grid size-chip shrink-0 place-items-center rounded-1 bg-select text-count font-semibold text-2 select-none",
        className,
      )}
    >
      {initials}
    </span>
  );
}
