/**
 * Splits a row of buttons into those that fit and those left for an overflow menu, from measured
 * widths alone, without touching the page. If the whole row fits, no room is kept for the overflow
 * button.
 */
interface HeaderMeasures<Mode extends string> {
  order: readonly Mode[];
  active: Mode | null;
  widths: Partial<Record<Mode, number>>;
  availableWidth: number;
  gap: number;
  overflowWidth: number;
}

/** Which buttons fit into the row. The active one always shows; it stands last if it had no room. */
export function splitHeaderModes<Mode extends string>({
  order,
  active,
  widths,
  availableWidth,
  gap,
  overflowWidth,
}: HeaderMeasures<Mode>): { visible: readonly Mode[]; hidden: readonly Mode[] } {
  // Starting at -gap leaves n - 1 gaps for n buttons. A mode without a measured width counts as 0.
  const widthOf = (modes: readonly Mode[]) =>
    modes.reduce((sum, mode) => sum + (widths[mode] ?? 0) + gap, -gap);
  if (widthOf(order) <= availableWidth) return { visible: order, hidden: [] };

  const withActive = (modes: readonly Mode[]) =>
    active === null || modes.includes(active) ? modes : [...modes, active];
  // What is left beside the overflow button and the gap before it.
  const budget = availableWidth - overflowWidth - gap;
  // Growing prefixes of the order, from none to all but the last button, with the active one added
  // where it is absent. With c active and a budget of 153, a, b, c needs 158, so a, c with 114
  // wins.
  const candidates = order.map((_, count) => withActive(order.slice(0, count)));
  // If no candidate fits, the active button stays even though it is too wide.
  const visible = candidates.findLast((modes) => widthOf(modes) <= budget) ?? withActive([]);
  return { visible, hidden: order.filter((mode) => !visible.includes(mode)) };
}
