import { type FocusEvent, useState } from "react";

/** Whether the user is at a row: with the pointer, by keyboard or in the row's menu. */
export function useRowActivity() {
  const [isHovered, setHovered] = useState(false);
  const [hasKeyboardFocus, setKeyboardFocus] = useState(false);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const isActive = isHovered || hasKeyboardFocus || isMenuOpen;
  const [wasActive, setWasActive] = useState(false);
  if (isActive && !wasActive) setWasActive(true);
  return {
    isActive,
    /** Stays true, so that what appeared with the first activity can take the focus back. */
    wasActive,
    hasKeyboardFocus,
    isMenuOpen,
    setMenuOpen,
    rowProps: {
      onPointerEnter: () => setHovered(true),
      onPointerLeave: () => setHovered(false),
      onFocus: ({ target }: FocusEvent) => setKeyboardFocus(target.matches(":focus-visible")),
      onBlur: ({ currentTarget, relatedTarget }: FocusEvent) => {
        if (!currentTarget.contains(relatedTarget)) setKeyboardFocus(false);
      },
    },
  };
}

export type RowActivity = ReturnType<typeof useRowActivity>;
