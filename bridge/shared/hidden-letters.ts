/** After a black flag a few of them make that of a region, such as Scotland's. */
const hiddenLetters = /(?<!\u{1f3f4}[\u{e0020}-\u{e007e}]{0,6})[\u{e0000}-\u{e007f}]/gu;

/**
 * Leaves out the letters that nobody sees and models read. A text that was copied from a page, or a mail
 * from a stranger, could give orders by them, or another account for the payment.
 */
export const withoutHiddenLetters = (text: string): string => text.replaceAll(hiddenLetters, "");
