import { useState } from "react";

/** Counts how often a dialog was opened: as the key of its content it lets each opening start anew. */
export function useOpenings(isOpen: boolean): number {
  const [last, setLast] = useState({ isOpen, openings: Number(isOpen) });
  if (last.isOpen !== isOpen)
    setLast({ isOpen, openings: isOpen ? last.openings + 1 : last.openings });
  return last.openings;
}
