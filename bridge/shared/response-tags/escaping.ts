/** Gives quoted tags a fullwidth "<", so that they neither open nor close an element. */
export function escapeVelkrinTags(text: string): string {
  return text.replaceAll(/<(?=\/?(?:velkrin-studio|think(?:ing)?>))/gi, "＜");
}

/**
 * As `escapeVelkrinTags`, for what a model reads: a tag that a file or a page shows must not be
 * carried out. The tags with which our tools show a file stay, since the model repeats them.
 */
export function quoteVelkrinTags(text: string): string {
  return text.replaceAll(
    /<(?=\/?velkrin-studio(?!-(?:office-file|image-generation|video-generation)[\s/>]))/gi,
    "＜",
  );
}

/** Undoes both, for whoever writes or shows the text itself. */
export function unescapeVelkrinTags(text: string): string {
  return text.replaceAll(/＜(?=\/?(?:velkrin-studio|think(?:ing)?>))/gi, "<");
}
