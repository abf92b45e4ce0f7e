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
const sharedCurrencies = {
  EUR: "AD AT AX BE BG BL CY DE EE ES FI FR GF GP GR HR IE IT LT LU LV MC ME MF MQ MT NL PM PT RE SI SK SM VA XK YT",
  GBP: "GG IM JE",
  CHF: "LI",
  DKK: "FO GL",
  ILS: "PS",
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
    Object.entries(sharedCurrencies).find(([, countries]) => countries.includes(country)) ?? [];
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
export const signCode = (sign: string): string => (/^\p{Sc}$/u.test(sign) ? sign : `[$${sign}]`);
export function currencyFormat(sign: string, cents: number, isBehind: boolean): string {
  const amount = cents > 0 ? `#,##0.${"0".repeat(cents)}` : "#,##0";
  if (isBehind) return `${amount} ${signCode(sign)}`;
  return `${signCode(sign)}${sign.length > 1 ? " " : ""}${amount}`;
}

/** As people write them, whom the standard does not know. */
const everydaySigns: Record<string, string> = {
  AED: "درهم",
  ALL: "lek leke",
  AMD: "դր դրամ",
  AUD: "AU$",
  BDT: "Tk টাকা",
  BGN: "лв лева",
  BHD: "دينار",
  BYN: "руб рублей рублях",
  CAD: "C$",
  CHF: "Fr SFr",
  CNY: "元 RMB",
  CZK: "korunách",
  DZD: "دينار",
  EGP: "جنيه",
  ETB: "Br Birr",
  GEL: "ლარი",
  HKD: "元",
  INR: "Rs रु ரூ",
  IQD: "دينار",
  JOD: "دينار",
  JPY: "円",
  KES: "KSh KShs Sh Shs",
  KRW: "원",
  KWD: "دينار",
  KZT: "тг тенге теңге",
  LKR: "Rs රු ரூ",
  MAD: "درهم",
  MKD: "МКД денар денари",
  MNT: "төг төгрөг",
  NPR: "Rs रु",
  OMR: "ريال",
  QAR: "ريال",
  RSD: "дин din РСД динарима dinarima",
  RUB: "руб рублей рублях",
  SAR: "ريال ﷼ \u20c1",
  SDG: "جنيه",
  SGD: "S$",
  SYP: "ليرة",
  THB: "บาท",
  TND: "دينار",
  TRY: "TL",
  TWD: "NTD 元",
  TZS: "TShs Sh Shs",
  UAH: "грн гривнях",
  UGX: "UShs Sh Shs",
  USD: "US$",
  VND: "đ VNĐ",
  YER: "ريال",
  ZWG: "ZiG ZIG",
};

/**
 * Those that stand for nothing else at home. In Switzerland, "Fr 5" is a Friday as well. People in Panama pay with
 * dollars, and "B/." is but another name for them.
 */
export const everydaySignsOf = (currency: string): string[] => {
  if (currency === "PAB") return ["$", "US$"];
  return currency === "CHF" ? [] : (everydaySigns[currency]?.split(" ") ?? []);
};

/** As in NT$ and A$. At home browsers write only "$", but people do both. */
export const signAbroad = (currency: string): string => partOf(amountIn("en", currency, "symbol"));

/** People write kr. and kr, and Hebrew and Arabic have marks around them that nobody sees. */
export const plainSign = (sign: string): string =>
  sign.normalize("NFKC").replaceAll(/[.\s\p{Cf}]/gu, "");

let signs: Map<string, Set<string>> | undefined;

/** By each sign, as its own country or others write it, the currencies that it stands for: "kr" for four. */
export function currencySigns(): ReadonlyMap<string, ReadonlySet<string>> {
  if (signs) return signs;
  signs = new Map();
  for (const currency of Intl.supportedValuesOf("currency")) {
    const [country] = (sharedCurrencies as Record<string, string>)[currency]?.split(" ") ?? [];
    const home = new Intl.Locale(`und-${country ?? currency.slice(0, 2)}`).maximize();
    const local = `${home.language}-${home.region}`;
    const written = [
      currency,
      partOf(amountIn(local, currency, "symbol")),
      partOf(amountIn(local, currency, "narrowSymbol")),
      signAbroad(currency),
      partOf(amountIn("en", currency, "narrowSymbol")),
      ...(everydaySigns[currency]?.split(" ") ?? []),
    ];
    const found = written.flatMap((each) => {
      const [mark] = /\p{Sc}/u.exec(each) ?? [];
      const letters = currency.slice(0, 2);
      return mark ? [each, mark, letters + mark, mark + letters] : each;
    });
    for (const sign of found.map(plainSign))
      if (sign) signs.set(sign, (signs.get(sign) ?? new Set()).add(currency));
  }
  return signs;
}

/** As "$" and "kr" are. */
export const isSharedSign = (sign: string): boolean =>
  (currencySigns().get(plainSign(sign))?.size ?? 0) > 1;
