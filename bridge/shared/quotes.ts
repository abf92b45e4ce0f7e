/** A quote of a text in some language, besides " and '. What ends a text in one language begins it in another. */
export const quoteOfText = /[“”„«»‘’‚‹›「」『』＂`]/;
