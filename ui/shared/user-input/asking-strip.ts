/** The look of a strip that waits for the user's decision. */
export const askingStrip =
  "border-b-accent-line bg-accent-wash relative before:absolute before:inset-y-0 before:left-0 before:w-[3px] before:bg-accent";
