interface Addition {
  /** The row or slide of the file, as the model has read it. */
  after: number | undefined;
  sheet?: string | undefined;
}

/**
 * Many models count on from what they add, and give three rows below row 6 as after 6, 7 and 8. What was in row 7 may
 * be the total, below which the second one would come.
 */
export function refuseCountedPlaces(kind: "row" | "slide", changes: readonly Addition[]): void {
  const additions = changes.filter(({ after }) => after !== undefined);
  for (const [index, { after = 0, sheet }] of additions.entries()) {
    const former = additions.slice(0, index).findLast((each) => each.sheet === sheet);
    if (former?.after === after - 1)
      throw new Error(
        `Nothing was changed: after_${kind} ${after} is the ${kind} ${after} that you have read, not the one that you add below ${kind} ${after - 1}. Give ${kind}s that follow each other the same after_${kind}. To add one below each of both, begin with the last.`,
      );
  }
}
