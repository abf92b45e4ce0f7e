import { type NavigateOptions, useNavigate } from "@tanstack/react-router";
import type { ComponentProps } from "react";

/** Goes to a route. It is no anchor, since the browser shows an anchor's address on hover. */
export function RouteLink({
  to,
  onClick,
  ...props
}: ComponentProps<"button"> & Pick<NavigateOptions, "to">) {
  const navigate = useNavigate();
  return (
    <button
      type="button"
      role="link"
      {...props}
      onClick={(event) => {
        onClick?.(event);
        void navigate({ to });
      }}
    />
  );
}
