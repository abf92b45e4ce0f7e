const maxNameLength = 31;

/** Spreadsheet programs refuse a file with a sheet name that is long, repeated or holds \ / ? * [ ] : */
export function createSheetNamer(reserved: string[]): (wished: string | undefined) => string {
  const taken = new Set(reserved.map((name) => name.toLowerCase()));
  return (wished = "") => {
    const cleaned = wished.replaceAll(/ ?(?:[\\/?*[\]:\p{Cc}] ?)+/gu, " ");
    for (let number = 1; ; number++) {
      const suffix = number === 1 ? "" : ` (${number})`;
      const stem = cleaned.slice(0, maxNameLength - suffix.length);
      // Blanks at the ends of a valid name stay: formulas may refer to it.
      const trimmed = (stem === wished ? stem : stem.trim()).replaceAll(/^'+|'+$/g, "");
      const name = (trimmed.trim() ? trimmed : "Sheet") + suffix;
      if (taken.has(name.toLowerCase())) continue;
      taken.add(name.toLowerCase());
      return name;
    }
  };
}
