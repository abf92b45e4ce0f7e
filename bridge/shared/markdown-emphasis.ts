// Markdown takes ** for a mark only beside a blank or a sign, and Chinese, Japanese and Korean have no blanks there.
import type { Options } from "mdast-util-from-markdown";

type Syntax = Exclude<NonNullable<Options["extensions"]>[number], unknown[]>;

const asterisk = 42;
/** Also signs, such as ： and 」. */
const eastAsian = /\p{scx=Han}|\p{scx=Hiragana}|\p{scx=Katakana}|\p{scx=Hangul}|[\uFF01-\uFF65]/u;
const sign = /[\p{P}\p{S}]/u;

const isLike = (pattern: RegExp, code: number | null) =>
  code !== null && code > 0 && pattern.test(String.fromCodePoint(code));

/**
 * Syntax by which models' bold texts are bold, as in 合計は**¥500（税込）**です. A single asterisk stays, since it
 * also multiplies.
 */
export const eastAsianEmphasis: Syntax = {
  text: {
    [asterisk]: {
      tokenize(effects, ok, nok) {
        const { previous } = this;
        return usualIn(this).tokenize.call(
          this,
          effects,
          (code) => {
            const [, token] = this.events.at(-1)!;
            const isEastAsian = [previous, code].some((each) => isLike(eastAsian, each));
            if (isEastAsian && token.end.offset - token.start.offset > 1) {
              token._open ||= isLike(sign, code);
              token._close ||= isLike(sign, previous);
            }
            return ok(code);
          },
          nok,
        );
      },
      resolveAll: (events, context) => usualIn(context).resolveAll!(events, context),
    },
  },
};

type Construct = Extract<NonNullable<Syntax["text"]>[string], { tokenize: unknown }>;
type Context = ThisParameterType<Construct["tokenize"]>;

/** What all Markdown has for an asterisk. */
const usualIn = ({ parser }: Context) =>
  [parser.constructs.text?.[asterisk] ?? []].flat().find(({ name }) => name === "attention")!;
