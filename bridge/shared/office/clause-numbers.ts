// The numbers that programs show before the paragraphs of lists, such as "2.1" and "(a)". No text of a file has
// them, and others name the clauses of a contract by them.
export interface ListLevel {
  start: number;
  format: string;
  /** As "%1.%2", where each stands for the number of that level. */
  text: string;
  hasPlainDigits: boolean;
  /** It counts on below the next heading. */
  goesOn: boolean;
}

export interface CountedList {
  /** Lists of one design count on from each other. */
  design: string;
  levels: ListLevel[];
  /** By level, for a list that begins anew. */
  restarts: Partial<Record<number, number>>;
}

export interface ListPlace {
  listId: number;
  level: number;
}

/** What the numbers of a document follow from. */
export interface Numbering {
  lists: Partial<Record<number, CountedList>>;
  /** The places of its numbered headings, as "Heading1". */
  headings: Partial<Record<string, ListPlace>>;
}

export interface ClauseNumber extends ListPlace {
  count: number;
  shown?: string;
}

/** Behind its last letter, an alphabet begins again with two of each. */
const lettersOf = (alphabet: string) => (number: number) =>
  (alphabet[(number - 1) % alphabet.length] ?? "").repeat(Math.ceil(number / alphabet.length));
const latin = lettersOf("abcdefghijklmnopqrstuvwxyz");
const russian = lettersOf("абвгдежзиклмнопрстуфхцчшщыэюя");

const romanValues = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40 };
const romanDigits = Object.entries({ ...romanValues, x: 10, ix: 9, v: 5, iv: 4, i: 1 });

function roman(number: number): string {
  const digit = romanDigits.find(([, value]) => value <= number);
  return digit ? digit[0] + roman(number - digit[1]) : "";
}

/** Up to 99, as no contract has more clauses on one level. */
function withTens(number: number, write: (tens: number, ones: number) => string): string {
  return number < 100 ? write(Math.floor(number / 10), number % 10) : String(number);
}

const chinese = (number: number) =>
  withTens(number, (tens, ones) => {
    const digits = " 一二三四五六七八九";
    return ((tens > 1 ? digits[tens] : "") + (tens > 0 ? "十" : "") + digits[ones]).trim();
  });

const hebrew = (number: number) =>
  // 15 and 16 are written as 9 + 6 and 9 + 7.
  withTens(number, (tens, ones) => (" יכלמנסעפצ"[tens]! + " אבגדהוזחט"[ones]!).trim())
    .replace("יה", "טו")
    .replace("יו", "טז");

const writers = new Map<string, (number: number) => string>([
  ["decimalZero", (number) => String(number).padStart(2, "0")],
  ["lowerLetter", latin],
  ["upperLetter", (number) => latin(number).toUpperCase()],
  ["lowerRoman", roman],
  ["upperRoman", (number) => roman(number).toUpperCase()],
  ["russianLower", russian],
  ["russianUpper", (number) => russian(number).toUpperCase()],
  ["arabicAlpha", lettersOf("أبتثجحخدذرزسشصضطظعغفقكلمنهوي")],
  ["arabicAbjad", lettersOf("أبجدهوزحطيكلمنسعفصقرشتثخذضظغ")],
  ["hebrew1", hebrew],
  ["hebrew2", lettersOf("אבגדהוזחטיכלמנסעפצקרשת")],
  ["chineseCounting", chinese],
  ["chineseCountingThousand", chinese],
  ["japaneseCounting", chinese],
  ["ideographDigital", chinese],
  ["taiwaneseCounting", chinese],
  ["taiwaneseCountingThousand", chinese],
]);

/** Asked for each numbered paragraph in the order of the document. */
export class ClauseCounter {
  readonly #lists: Numbering["lists"];
  /** The last number of each level, by the design of the list. */
  readonly #counts = new Map<string, (number | undefined)[]>();
  readonly #begun = new Set<string>();

  constructor(lists: Numbering["lists"] = {}) {
    this.#lists = lists;
  }

  #countsAt({ listId, level }: ListPlace) {
    const list = this.#lists[listId];
    const own = list?.levels[level];
    if (!list || !own || ["bullet", "none"].includes(own.format)) return undefined;
    const restart = this.#begun.has(`${listId} ${level}`) ? undefined : list.restarts[level];
    const last = this.#counts.get(list.design) ?? [];
    return list.levels.map(({ start, goesOn }, at) => {
      if (at === level) return restart ?? (last[at] ?? start - 1) + 1;
      // A clause without one above it counts as the first below such a one.
      if (at < level) return last[at] ?? start;
      return goesOn ? last[at] : undefined;
    });
  }

  next(place: ListPlace | undefined): ClauseNumber | undefined {
    const number = place && this.peek(place);
    const counts = place && this.#countsAt(place);
    if (!number || !counts) return undefined;
    this.#begun.add(`${place.listId} ${place.level}`);
    this.#counts.set(this.#lists[place.listId]!.design, counts);
    return number;
  }

  /** The number that a further paragraph would have there. */
  peek({ listId, level }: ListPlace): ClauseNumber | undefined {
    const list = this.#lists[listId];
    const own = list?.levels[level];
    const counts = this.#countsAt({ listId, level });
    if (!list || !own || !counts) return undefined;
    const shown = own.text.replaceAll(/%(\d)/g, (_, digit: string) => {
      const at = Number(digit) - 1;
      const format = list.levels[at]?.format ?? "";
      const hasDigits = own.hasPlainDigits && format !== "decimalZero";
      return ((!hasDigits && writers.get(format)) || String)(counts[at] ?? 1);
    });
    return { listId, level, count: counts[level] ?? 1, shown: shown.trim() };
  }
}
