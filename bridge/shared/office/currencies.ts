// All that is known of currencies. Apart from where each is in use, it comes from `Intl`.

/** Those of a single country. Their codes begin with that of the country. */
const ownCurrencies = `
  AED AFN ALL AMD AOA ARS AUD AWG AZN BAM BBD BDT BHD BIF BMD BND BOB BRL BSD BTN BWP BYN BZD
  CAD CDF CHF CLP CNY COP CRC CUP CVE CZK DJF DKK DOP DZD EGP ERN ETB FJD FKP GBP GEL GHS GIP
  GMD GNF GTQ GYD HKD HNL HTG HUF IDR ILS INR IQD IRR ISK JMD JOD JPY KES KGS KHR KMF KPW KRW
  KWD KYD KZT LAK LBP LKR LRD LSL LYD MAD MDL MGA MKD MMK MNT MOP MRU MUR MVR MWK MXN MYR MZN
  NAD NGN NIO NOK NPR NZD OMR PAB PEN PGK PHP PKR PLN PYG QAR RON RSD RUB RWF SAR SBD SCR SDG
  SEK SGD SHP SLE SOS SRD SSP STN SYP SZL THB TJS TMT TND TOP TRY TTD TWD TZS UAH UGX UYU UZS
  VES VND VUV WST YER ZAR ZMW`.split(/\s+/);

/** All others that are not listed get dollars. */
const sharedCurrencies: Partial<Record<string, string>> = {
  AUD: "CC CX HM KI NF NR TV",
  EUR: "AD AT AX BE BG BL CY DE EA EE ES FI FR GF GP GR HR IC IE IT LT LU LV MC ME MF MQ MT NL PM PT RE SI SK SM TF VA XK YT",
  GBP: "GG IM JE",
  CHF: "LI",
  DKK: "FO GL",
  ILS: "PS",
  MAD: "EH",
  NOK: "BV SJ",
  NZD: "CK NU PN TK",
  XAF: "CF CG CM GA GQ TD",
  XCD: "AG AI DM GD KN LC MS VC",
  XCG: "CW SX",
  XOF: "BF BJ CI GW ML NE SN TG",
  XPF: "NC PF WF",
};

/**
 * By the standard for currencies. `Intl` also leaves them out where no coins are in use: a Hungarian price
 * of 78,50 Ft would be shown as 79 Ft.
 */
const currenciesWithoutCents = new Set(
  "BIF CLP DJF GNF ISK JPY KMF KRW PYG RWF UGX VND VUV XAF XOF XPF".split(" "),
);

export function currencyOfCountry(country: string): string {
  const [shared] =
    Object.entries(sharedCurrencies).find(([, countries]) => countries?.includes(country)) ?? [];
  return shared ?? ownCurrencies.find((code) => code.startsWith(country)) ?? "USD";
}

const amountIn = (locale: string, currency: string, currencyDisplay: "symbol" | "narrowSymbol") =>
  new Intl.NumberFormat(locale, { style: "currency", currency, currencyDisplay });

const partOf = (amount: Intl.NumberFormat, count = 1) =>
  amount.formatToParts(count).find(({ type }) => type === "currency")?.value ?? "";

/** The words of its name for one and for several, such as "us", "dollar" and "dollars". */
export function namesOf(currency: string, locale: string, counts = [1, 5]): string[] {
  const style = { style: "currency", currencyDisplay: "name", maximumFractionDigits: 0 } as const;
  const amount = new Intl.NumberFormat(locale, { ...style, currency });
  return counts.flatMap((count) =>
    partOf(amount, count)
      .toLowerCase()
      .split(/[\s-]+/),
  );
}

const knownDigits = new Map<string, number>();

function digitsOf(currency: string): number {
  // A sign that nobody knows is no code.
  const digits =
    knownDigits.get(currency) ??
    (/^[A-Z]{3}$/.test(currency)
      ? amountIn("en", currency, "symbol").resolvedOptions().maximumFractionDigits
      : undefined) ??
    2;
  knownDigits.set(currency, digits);
  return digits;
}

/** Two for most, three in Kuwait and Tunisia. */
export const centsOf = (currency: string): number =>
  currenciesWithoutCents.has(currency) ? 0 : Math.max(2, digitsOf(currency));

/** Whether coins are in use for less than one. `Intl` still knows some for Taiwan. */
export const hasCoins = (currency: string): boolean => currency !== "TWD" && digitsOf(currency) > 0;

/** In a format code, letters would mean parts of a date. */
const signCode = (sign: string): string => (/^\p{Sc}$/u.test(sign) ? sign : `[$${sign}]`);
export function currencyFormat(
  sign: string,
  cents: number,
  isBehind: boolean,
  hasBlank = isBehind || sign.length > 1,
): string {
  const amount = cents > 0 ? `#,##0.${"0".repeat(cents)}` : "#,##0";
  const parts = isBehind ? [amount, signCode(sign)] : [signCode(sign), amount];
  return parts.join(hasBlank ? " " : "");
}

/** As people write them, whom the standard does not know. Abroad, those of two Latin letters count as something else. */
const everydaySigns: Record<string, string> = {
  AED: "درهم Dh Dhs",
  AFN: "افغانی Afs",
  ALL: "lek leke",
  AMD: "դր դրամ",
  AZN: "manat",
  BDT: "Tk টাকা",
  BGN: "лв лева",
  BHD: "دينار BD",
  BIF: "F",
  BYN: "руб рублей рублях",
  CHF: "Fr Frs SFr",
  CNY: "元 RMB",
  CZK: "korunách",
  DJF: "F FD",
  DZD: "دينار DA",
  EGP: "جنيه LE",
  ETB: "Br Birr",
  GEL: "ლარი",
  GHS: "GHC",
  GNF: "F",
  HKD: "元",
  HTG: "Gdes",
  ILS: "NIS שח",
  INR: "Rs रु ரூ",
  IQD: "دينار",
  JOD: "دينار JD",
  JPY: "円",
  KES: "KSh KShs Sh Shs",
  KMF: "F FC",
  KRW: "원",
  KWD: "دينار KD",
  KZT: "тг тенге теңге",
  LAK: "ກີບ Kip",
  LBP: "LL",
  LKR: "Rs රු ரூ",
  LYD: "LD",
  MAD: "درهم DH Dhs",
  MGA: "Ariary",
  MKD: "МКД денар денари",
  MMK: "Ks ကျပ်",
  MNT: "төг төгрөг",
  MRU: "UM",
  MVR: "MRf",
  MZN: "MT",
  NPR: "Rs रु",
  OMR: "ريال RO",
  PKR: "روپے",
  PLN: "zl złotych",
  QAR: "ريال QR",
  RSD: "дин din РСД динарима dinarima",
  RUB: "руб рублей рублях",
  RWF: "FRw Rwf",
  SAR: "ريال ﷼ \u20c1 SR",
  SDG: "جنيه",
  SYP: "ليرة LS",
  THB: "บาท",
  TJS: "сомонӣ",
  TMT: "manat",
  TND: "دينار",
  TRY: "TL",
  TWD: "NTD 元",
  TZS: "TShs Sh Shs",
  UAH: "грн гривнях",
  UGX: "UShs Sh Shs",
  USD: "U$S U$D",
  UYU: "$U",
  UZS: "сум сўм",
  VES: "Bs",
  VND: "đ VNĐ đồng",
  XAF: "F CFA Frs",
  XOF: "F CFA Frs",
  XPF: "F CFP",
  YER: "ريال YR",
  ZWG: "ZiG ZIG",
};

/** People write kr. and kr, and R$ and r$. Hebrew and Arabic have marks around them that nobody sees. */
export function plainSign(sign: string): string {
  const plain = sign.normalize("NFKC").replaceAll(/[.\s\p{Cf}]/gu, "");
  return /\p{Sc}/u.test(plain) ? plain.toUpperCase() : plain;
}

/** Those of a currency, as its own country and others write them. At home browsers have only "$" for A$ and AU$. */
export function signsFor(currency: string): string[] {
  const countries = ownCurrencies.includes(currency) ? currency : sharedCurrencies[currency];
  const home = new Intl.Locale(`und-${(countries ?? currency).slice(0, 2)}`).maximize();
  const local = `${home.language}-${home.region}`;
  const written = [
    currency,
    partOf(amountIn(local, currency, "symbol")),
    partOf(amountIn(local, currency, "narrowSymbol")),
    partOf(amountIn("en", currency, "symbol")),
    partOf(amountIn("en", currency, "narrowSymbol")),
    ...(everydaySigns[currency]?.split(" ") ?? []),
  ];
  const found = written.flatMap((each) => {
    const [mark] = /\p{Sc}/u.exec(each) ?? [];
    const letters = currency.slice(0, 2);
    return mark ? [each, letters + mark, mark + letters, letters.charAt(0) + mark] : each;
  });
  return [...new Set(found.map(plainSign).filter(Boolean))];
}

let signs: Map<string, Set<string>> | undefined;

/** By each sign, the currencies that it stands for: "kr" for four. */
export function currencySigns(): ReadonlyMap<string, ReadonlySet<string>> {
  if (signs) return signs;
  signs = new Map();
  for (const currency of Intl.supportedValuesOf("currency"))
    for (const sign of signsFor(currency))
      signs.set(sign, (signs.get(sign) ?? new Set()).add(currency));
  return signs;
}

/** The user's own money. */
export interface OwnMoney {
  /** Such as "€". */
  currency: string;
  /** Such as "EUR". */
  currencyCode: string;
  /** All others that people write for it. */
  currencySigns: string[];
}

/**
 * People write "Lei" and "KSH" as well as "lei" and "KSh". In small letters a code is mostly a word: in Sweden,
 * "30 sek" are seconds.
 */
export function isOwnSign(written: string, own: OwnMoney): boolean {
  const sign = plainSign(written);
  const isWord = (each: string) =>
    each.length > 2 && (each !== own.currencyCode || each === own.currency);
  return own.currencySigns.some(
    (each) => each === sign || (isWord(each) && each.toLowerCase() === sign.toLowerCase()),
  );
}

/**
 * Beside a number and in a heading these are mostly something else: a kilometre, a foot, a room, an exam, knots, a
 * day, a Dutch leak or the Romanian "from". The user's own currency counts all the same.
 */
const isUnclear = (sign: string) =>
  /^(?:(?!DH|Rp|Rs|Tk)[A-Z][A-Za-z]?|CF[AP]|din|kn|lek|ден)$/.test(sign);

/** As in "€", "N$" and "U$S", which are money in every country. */
const moneySign = /(?<!\p{L})\p{L}{0,3}\p{Sc}[A-Z]?(?!\p{L})|\p{Sc}/u;

/** The sign or code that a word is or has, as in "kr." and "Preis€". */
export function signIn(word: string, own: OwnMoney): string | undefined {
  const sign = plainSign(word);
  const isKnown = isOwnSign(sign, own) || (currencySigns().has(sign) && !isUnclear(sign));
  return isKnown ? word : moneySign.exec(word)?.[0];
}
