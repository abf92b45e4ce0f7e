/** No point within "prices.xlsx" or "1.500", or after "z. B.", "Dr." or "3.". */
export const sentenceEnd =
  /(?:(?<![!?])[!?]+|(?<!\.\.)(?<!(?<![\p{L}\p{N}])[\p{L}\p{N}]{1,2})\.+)(?=\s|$)/u;
