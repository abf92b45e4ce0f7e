/*
 * Shows a state as an icon followed by the caller's words. `variant` picks one entry of `looks`,
 * which sets icon and text colour together, so the two cannot disagree.
 */
import { CircleCheck, CircleMinus, CircleQuestionMark, CircleX, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { Spinner } from "./spinner.tsx";

/**
 * The keys form the type of `variant`, so an entry added here is at once a permitted status.
 */
const looks = {
  busy: { color: "text-2", icon: <Spinner /> },
  ask: { color: "text-accent", icon: <CircleQuestionMark /> },
  ok: { color: "text-ok", icon: <CircleCheck /> },
  warn: { color: "text-warn", icon: <TriangleAlert /> },
  danger: { color: "text-danger", icon: <CircleX /> },
  off: { color: "text-2", icon: <CircleMinus /> },
};

interface StatusProps {
  variant: keyof typeof looks;
  className?: string;
  children?: ReactNode;
}

/** How something stands, in a word and its sign. */
export function Status({ variant, className, children }: StatusProps) {
  const { color, icon } = looks[variant];
  return (
    <span className={cn("inline-flex items-center gap-1 text-small icon-14", color, className)}>
      {icon}
      {children}
    </span>
  );
}
