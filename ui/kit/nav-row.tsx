/*
 * Renders one row of navigation with an optional icon, a truncated label and something small at
 * the right end. `useRender` merges the props built here into the element given as `render`, or
 * into a plain `button` when there is none.
 */
import { useRender } from "@base-ui/react/use-render";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

interface NavRowProps extends useRender.ComponentProps<"button"> {
  icon?: ReactNode;
  /** Where the user is. */
  active?: boolean;
  danger?: boolean;
  /** An age, a count or a small control at the right end. */
  trailing?: ReactNode;
}

/** A row of a sidebar. `render={<RouteLink to="..." />}` makes it a link. */
export function NavRow({
  icon,
  active,
  danger,
  trailing,
  render,
  className,
  children,
  ...props
}: NavRowProps) {
  // The order around `...props` matters: a caller may replace `aria-current`, but `className` and
  // `children` come after it and stay as built here. Zero is tested for by itself, because a count
  // of 0 is falsy and would otherwise lose its styled span; `null`, `false` and an empty string
  // leave the span out.
  return useRender({
    defaultTagName: "button",
    render,
    props: {
      "aria-current": active ? "page" : undefined,
      ...props,
      className: cn(
        "group flex h-control w-full min-w-0 items-center gap-2 rounded-2 px-2 text-left text-1 no-underline -outline-offset-2 icon-16 select-none hover:bg-hover hover:no-underline",
        active && "index-mark bg-select font-semibold hover:bg-select",
        danger && "text-danger",
        className,
      ),
      children: (
        <>
          {icon && <span className={cn(!danger && !active && "text-2")}>{icon}</span>}
          <span className="own-direction min-w-0 flex-1 truncate">{children}</span>
          {(trailing || trailing === 0) && (
            <span
              className={cn(
                "flex shrink-0 items-center text-micro font-normal text-3 tabular-nums group-hover:text-2",
                active && "text-2",
              )}
            >
              {trailing}
            </span>
          )}
        </>
      ),
    },
  });
}
