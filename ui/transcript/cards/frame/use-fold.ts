/*
 * Holds the open or closed state of a card, either left to the user or tied to a condition.
 */
import { useState } from "react";

export interface Fold {
  isExpanded: boolean;
  setExpanded: (isExpanded: boolean) => void;
}

export function useFold(isExpandedAtFirst = false): Fold {
  const [isExpanded, setExpanded] = useState(isExpandedAtFirst);
  return { isExpanded, setExpanded };
}

/** Starts open if `isWorthShowing`, and folds when that ends; otherwise the user decides. */
export function useSelfFolding(isWorthShowing: boolean): Fold {
  const fold = useFold(isWorthShowing);
  const [wasWorthShowing, setWasWorthShowing] = useState(isWorthShowing);
  // Compares with the previous render, so only a change acts: true to false folds once, and false
  // to true opens nothing.
  if (isWorthShowing !== wasWorthShowing) {
    setWasWorthShowing(isWorthShowing);
    if (!isWorthShowing) fold.setExpanded(false);
  }
  return fold;
}
