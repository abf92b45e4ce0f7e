const raised = new Map(
  Array.from("0123456789+-−=()", (sign, at) => [sign, "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾"[at]] as const),
);

/**
 * A mark or an exponent that a file raises only by its looks. As plain text, the price 250 with the note 1
 * would be 2501, and 10 to the power of 6 would be 106.
 */
export const raiseText = (text: string): string =>
  /^[\d+\-−=(),;*\s]{1,8}$/.test(text)
    ? Array.from(text, (sign) => raised.get(sign) ?? sign).join("")
    : text;
