/** Texts as people type them, the same ones for the same seed. */
export function typedTexts(count: number, seed = 1): string[] {
  // Must not be 0: the state would stay 0, every pick would be the same, and the loop below would
  // never reach its count.
  let state = seed;
  const below = (limit: number) => {
    // From seed 1 the states are 48,271 and then 182,605,794. The product stays below 2^53, so it
    // is exact. Every draw moves the state, so one draw more or less changes all the texts after
    // it.
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)] as Item;
  const texts = new Set<string>();
  // Amounts and dates stand twice, so each is picked two times in seven.
  const kinds = [amount, amount, date, date, dayOfMonth, time, () => pick(others)];
  // The set drops repeated texts, so this goes on until there are enough different ones.
  while (texts.size < count) texts.add(pick(kinds)());
  return [...texts];

  function amount(): string {
    const [group, decimal] = pick([
      [".", ","],
      [",", "."],
      [" ", ","],
      ["", ","],
      ["", "."],
    ] as const);
    // The limit is drawn first, so that short numbers are about as frequent as long ones.
    const whole = String(below(pick([100, 10_000, 5_000_000])));
    // Marks each place with a multiple of three digits after it, but not the start: 123456 becomes
    // 123.456, not .123.456.
    const digits = whole.replaceAll(/\B(?=(?:\d{3})+$)/g, group);
    const number = digits + pick(["", "", decimal + below(10), `${decimal}${below(90) + 10}`]);
    const signed = pick([number, number, number, `-${number}`, `(${number})`, `+${number}`]);
    return pick(["#", "#", "#", "# €", "€#", "$#", "£#", "# EUR", "#%", "# %"]).replace(
      "#",
      signed,
    );
  }
  function date(): string {
    // The day does not depend on the month, so 31/2/2026 can come up as well.
    const parts = [below(31) + 1, below(12) + 1, pick([2026, 2027, 1999, 26, 27])];
    const padded = parts.map((part) => String(part).padStart(pick([1, 2]), "0"));
    const ordered = pick([padded, padded, padded.toReversed(), [padded[1], padded[0], padded[2]]]);
    const text = ordered.join(pick([".", "/", "/", "-"]));
    // Cutting to five characters leaves 15.03 of 15.03.2026, but 5.3.2 of 5.3.2026 and 2026- of a
    // date with the year first.
    return pick([text, text, text, `${text} ${time()}`, text.slice(0, 5)]);
  }
  function dayOfMonth(): string {
    const month = pick(
      "March May Mar Jan März Mai Januar Okt enero mayo dic janvier août déc".split(" "),
    );
    const day = below(31) + 1;
    return pick([`${day} ${month} 2026`, `${day}. ${month} 2026`, `${month} ${day}, 2026`, month]);
  }
  function time(): string {
    // Up to 61, so a few times have minutes that no clock shows.
    const minutes = String(below(62)).padStart(2, "0");
    return pick([
      `${below(24)}:${minutes}`,
      `${below(200)}:${minutes}:30`,
      `${below(13)}:${minutes} pm`,
    ]);
  }
}

/**
 * Entries end at a bar or a line break, and the spaces around these are dropped; spaces within an
 * entry stay.
 */
const others =
  `+34 612 345 678|+15550109999|030 123 456|06 12 34 56 78|0049|01067|80333|SW1A 1AA|0815|3001|K-17
  192.168.1.10|1.2.3|1.1|1.10|3-4|1/2|1 1/2|12E4|1e5|2026|2026/27|Q1 2026|16:9|5"|50 kg|12,5 h|5 apples
  DE89 3704 0044 0532 0130 00|4111111111111111|978-3-16-148410-0|TRUE|yes|n/a|-|0|00|0,00|0.00|.5|,5|5.|--5
  100 %|5 %%|1,5 %|½|10^3|Total|Rent 2026|362 521 879|B12345678|50.9271|1,0834|1.5000|12.2026|15550109999|5 a|5 p|12 p|ca. 5`.split(
    /\s*[|\n]\s*/,
  );
