import type { MouseEvent } from "react";

/** For a button that makes something new: the second half of a double click makes no second one. */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail: clicks }: MouseEvent) => {
    if (clicks < 2) act();
  };
