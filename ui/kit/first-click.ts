import type { MouseEvent } from "react";

/** For a button that begins something: the second half of a double click must not begin it again. */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail: clicks }: MouseEvent) => {
    if (clicks < 2) act();
  };
