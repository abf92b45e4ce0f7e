import type { Options } from "mdast-util-from-markdown";

type Syntax = Exclude<NonNullable<Options["extensions"]>[number], unknown[]>;
type Construct = Extract<NonNullable<Syntax["text"]>[string], { tokenize: unknown }>;
type State = NonNullable<ReturnType<ReturnType<Construct["tokenize"]>>>;

/** Signs of a sentence in any language but English. Names of articles have dashes and the others. */
const endOfAddress = /[^\P{P}\p{Pd}\p{Pc}\0-\x7F·・׳״]/u;
const endsAddress = (code: number | null) =>
  code !== null && code > 0 && endOfAddress.test(String.fromCodePoint(code));

/** Reads a part of an address as if the text ended before such a sign. */
const endingAtSigns = (part: Construct): Construct => ({
  ...part,
  tokenize(effects, ok, nok) {
    let isOver = false;
    let present: number | null = null;
    const endWith = (state: State) => () => {
      isOver = true;
      return state(present);
    };
    const reading =
      (state: State): State =>
      (code) => {
        present = code;
        const next = state(endsAddress(code) ? null : code);
        return isOver ? next : next && reading(next);
      };
    return reading(part.tokenize.call(this, effects, endWith(ok), endWith(nok)));
  },
});

/**
 * Finds addresses in a text. The usual syntax knows the signs of English alone, and takes the "，" after an address,
 * and all that follows up to a blank, for a part of it.
 */
const addressNamed = (name: string): Construct => ({
  tokenize(effects, ok, nok) {
    const code = name === "wwwAutolink" ? 119 : 104;
    const usual = [this.parser.constructs.text?.[code] ?? []]
      .flat()
      .find((construct) => construct.name === name)!;
    const attempt: typeof effects.attempt = (part, ...next) =>
      effects.attempt("tokenize" in part ? endingAtSigns(part as Construct) : part, ...next);
    // The usual syntax wants "www." at the start of a text, or behind some sign of English.
    const context = endsAddress(this.previous)
      ? Object.create(this, { previous: { value: null } })
      : this;
    return usual.tokenize.call(context, { ...effects, attempt }, ok, nok);
  },
});

const [h, w] = [addressNamed("protocolAutolink"), addressNamed("wwwAutolink")];
export const addressesInSentences: Syntax = { text: { 72: h, 104: h, 87: w, 119: w } };
