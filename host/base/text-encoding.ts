import { isAscii, isUtf8 } from "node:buffer";
import { readFileSync } from "node:fs";
import { withWindowsSigns } from "#bridge/shared/letter-forms.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { plainLocale } from "#bridge/shared/plain-locale.ts";
import { findCountryLocale } from "./country-locale.ts";

/** How a text file stores its characters. No text begins with a byte-order mark: the file keeps it. */
export type TextEncoding = "utf-8" | "utf-16le" | "utf-16be" | OldEncoding;

/** What programs on Windows write in each language, as Excel and many banks do with CSV. */
const languagesByEncoding = {
  "windows-1252": "",
  "windows-874": "th",
  "windows-1250": "bs cs hr hu pl ro sk sl sq sr-Latn tk",
  "windows-1251": "ba be bg kk ky mk mn ru sah sr tg tt uk",
  "windows-1253": "el",
  "windows-1254": "az tr uz",
  "windows-1255": "he",
  "windows-1256": "ar fa ur",
  "windows-1257": "et lt lv",
  "windows-1258": "vi",
  "euc-kr": "ko",
  shift_jis: "ja",
  big5: "zh-Hant",
  gb18030: "zh",
  // Of these, only Japanese texts are in one that they do not name.
  "iso-8859-2": "",
  "iso-8859-7": "",
  "iso-8859-15": "",
  "koi8-r": "",
  "koi8-u": "",
  "euc-jp": "",
};
type OldEncoding = keyof typeof languagesByEncoding;

/** Where everybody gets files in these languages, too, whatever his own system is set to. */
const countriesByLanguage = {
  ru: "AM AZ EE GE KG KZ LT LV MD MN TJ TM UZ",
  sr: "BA ME RS",
  "sr-Latn": "RS",
  tr: "CY",
};

const zoneOfCountry = /^([A-Z]{2})\t[^\t]+\t([^\t\n]+)/gm;

/** Linux has neither a Romanian of Moldova nor an English of Japan, but a list of the countries by their clocks. */
function countryOfClock(): string | undefined {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  // JavaScript calls "Europe/Kyiv" and others by the names that they had before.
  const nameOf = (zone: string) =>
    new Intl.DateTimeFormat("en", { timeZone: zone }).resolvedOptions().timeZone;
  try {
    const list = readFileSync("/usr/share/zoneinfo/zone.tab", "utf8");
    for (const [, country, zone] of list.matchAll(zoneOfCountry))
      if (zone && nameOf(zone) === timeZone) return country;
  } catch {
    // Windows has such locales.
  }
  return undefined;
}

/** Or of no language, as where the system is set to none. */
const isEnglish = (locale: string) => /^(?:en|und)\b/.test(locale);

/** Many people work in English, mostly in that of America. Their older files come from programs of their country. */
function localesOfUser(): string[] {
  const named = [plainLocale(), findCountryLocale() ?? "en"];
  const country = countryOfClock();
  if (country === undefined) return named;
  return named.every(isEnglish) ? [`en-${country}`] : [...named, `und-${country}`];
}

function oldEncodingOf(locale: string): OldEncoding {
  const { language, script } = new Intl.Locale(locale).maximize();
  const find = (name: string) =>
    (Object.keys(languagesByEncoding) as OldEncoding[]).find((encoding) =>
      languagesByEncoding[encoding].split(" ").includes(name),
    );
  return find(`${language}-${script}`) ?? find(language) ?? "windows-1252";
}

/** That of the user's language, and those of his country: who works in French in Morocco gets Arabic files, too. */
export function oldEncodingsOf(...named: string[]): OldEncoding[] {
  const locales = named.length > 0 ? named : localesOfUser();
  const languages = locales.filter((locale) => !isEnglish(locale));
  const ofCountries = locales.flatMap((locale) => {
    const { region = "" } = new Intl.Locale(locale).maximize();
    const others = Object.entries(countriesByLanguage).filter(([, all]) => all.includes(region));
    return [`und-${region}`, ...others.map(([language]) => language)];
  });
  const encodings = [...new Set([...languages, ...ofCountries].map(oldEncodingOf))];
  return encodings.flatMap((encoding) =>
    encoding === "shift_jis" ? [encoding, "euc-jp" as const] : encoding,
  );
}

/** Programs on Unix have saved Japanese in "euc-jp". No other text has kana when it is read in that. */
function japaneseEncodings(beginning: Uint8Array): OldEncoding[] {
  try {
    const decoder = new TextDecoder("euc-jp", { fatal: true });
    if (/[ぁ-んァ-ヶ]/.test(decoder.decode(beginning, { stream: true })))
      return ["euc-jp", "shift_jis"];
  } catch {
    // It is from Windows.
  }
  return ["shift_jis", "euc-jp"];
}

const byteOrderMark = "\uFEFF";
// oxlint-disable-next-line no-control-regex
const controlCharacter = /[\0-\x08\x0e-\x1a\x1c-\x1f]/;
/** Places that an old encoding leaves empty. */
const unassigned = /[\x80-\x9f]/;

const latinEncodings = new Set<OldEncoding>([
  "windows-1250",
  "windows-1252",
  "windows-1254",
  "windows-1257",
  "windows-1258",
]);

/** A Latin word has letters of ASCII beside its "č" and "é"; a Cyrillic or Arabic one has none. */
function compareScripts(text: string): number {
  const letter = String.raw`[\x8a-\x8f\x9a-\x9f\xa1-\xff]`;
  const count = (pattern: string) => text.match(new RegExp(pattern, "gi"))?.length ?? 0;
  return count(`[a-z]${letter}|${letter}[a-z]`) - count(`${letter}{2,}`);
}

/** The apostrophe of English words, as in "don’t" and "it’s". With the letter after it, it would be a character. */
const contractions = /(?<=[a-z])\x92(?=(?:[dmst]|ll|re|ve)\b)/gi;
/** As in "© Acme" and "25 °C". Japanese has letters for them, which no word consists of. */
const singleSigns = /(?<![\x80-\xff])[\xa1-\xbf](?![\x80-\xff])/g;

function isEnglishText(text: string, encoding: OldEncoding): boolean {
  const words = text.replaceAll(contractions, "");
  return !/[\x80-\xff]/.test(encoding === "shift_jis" ? words.replaceAll(singleSigns, "") : words);
}

function likeliestOf(text: string, encodings: OldEncoding[]): OldEncoding {
  const [own = "windows-1252"] = encodings;
  // Such an encoding has letters of ASCII in its codes.
  if (longerCodes[own]) return isEnglishText(text, own) ? "windows-1252" : own;
  const ofLatin = encodings.filter((encoding) => latinEncodings.has(encoding));
  const [other, another] = encodings.filter((encoding) => !latinEncodings.has(encoding));
  // The letters of German and French are in most of the others, too.
  const latin = ofLatin.find((encoding) => encoding !== "windows-1252") ?? "windows-1252";
  if (!other) return latin;
  // No word of Western Europe has three such letters in a row. A text with Arabic ones may have French ones, too.
  const isOther = latin === "windows-1252" && /[\xc0-\xff]{3}/.test(text);
  const difference = isOther ? -1 : compareScripts(text);
  if (difference > 0 || (difference === 0 && own !== other)) return latin;
  const isHebrew = another === "windows-1255" && !/[\xc0-\xdf\xfb-\xff]/.test(text);
  return isHebrew ? another : other;
}

/** What a page, a style sheet or an XML file says of itself, where browsers look for it. */
const declaration =
  /^\s*(?:@charset\s*"|<\?xml\b[^>]*?\bencoding\s*=\s*["']|(?=<)[^]*?<meta\b[^>]*?\bcharset\s*=\s*["']?)([\w-]+)/i;

function declaredEncoding(text: string): "utf-8" | OldEncoding | undefined {
  const label = declaration.exec(text.slice(0, 1024))?.[1];
  if (!label) return undefined;
  try {
    const { encoding } = new TextDecoder(label);
    if (encoding === "gbk") return "gb18030";
    const isKnown = encoding === "utf-8" || encoding in languagesByEncoding;
    return isKnown ? (encoding as "utf-8" | OldEncoding) : undefined;
  } catch {
    return undefined;
  }
}

let ofThisMachine: OldEncoding[] | undefined;

/** The encodings that a text may be in, by how it begins. Only UTF-16 has to say what it is. */
export function* possibleEncodings(
  beginning: Uint8Array,
  ...locals: OldEncoding[]
): Generator<TextEncoding> {
  const [first, second] = beginning;
  if (first === 0xff && second === 0xfe) {
    yield "utf-16le";
    return;
  }
  if (first === 0xfe && second === 0xff) {
    yield "utf-16be";
    return;
  }
  yield "utf-8";
  const text = Buffer.from(beginning).toString("latin1");
  const ofUser = locals.length > 0 ? locals : (ofThisMachine ??= oldEncodingsOf());
  const likeliest = likeliestOf(text, ofUser);
  const local = likeliest === "shift_jis" ? japaneseEncodings(beginning) : [likeliest];
  const all = [declaredEncoding(text), ...local, "windows-1252" as const, ...ofUser];
  for (const encoding of new Set(all)) if (encoding && encoding !== "utf-8") yield encoding;
}

/**
 * Node's decoder of "euc-kr" knows only the standard, but Windows writes more: "€", "®", and the 8,822 of all
 * Korean syllables that the standard lacks. These stand in their order at the places that it leaves free.
 */
class KoreanDecoder {
  static #characters: Uint16Array | undefined;
  #first = 0;

  /** By the two bytes of each. */
  static characters(): Uint16Array {
    if (this.#characters) return this.#characters;
    const characters = new Uint16Array(0x1_0000);
    const standard = new TextDecoder("euc-kr");
    const free: number[] = [];
    for (let first = 0x81; first <= 0xfe; first++) {
      for (let second = 0x41; second <= 0xfe; second++) {
        const place = first * 0x100 + second;
        if (first > 0xa0 && second > 0xa0) {
          const character = standard.decode(Uint8Array.of(first, second));
          if (character !== "\uFFFD") characters[place] = character.charCodeAt(0);
        } else if (second <= 0x5a || (second >= 0x61 && second <= 0x7a) || second >= 0x81) {
          free.push(place);
        }
      }
    }
    characters.set([0x20_ac, 0xae], 0xa2_e6);
    const known = new Set(characters);
    const syllables = Array.from({ length: 11_172 }, (_, index) => 0xac_00 + index);
    const missing = syllables.filter((syllable) => !known.has(syllable));
    for (const [index, syllable] of missing.entries()) characters[free[index] ?? 0] = syllable;
    this.#characters = characters;
    return characters;
  }

  decode(bytes: Uint8Array = new Uint8Array(), { stream = false } = {}): string {
    const characters = KoreanDecoder.characters();
    const text = new Uint16Array(bytes.length);
    let length = 0;
    for (const byte of bytes) {
      if (this.#first === 0 && byte >= 0x80) {
        this.#first = byte;
        continue;
      }
      const character = this.#first === 0 ? byte : (characters[this.#first * 0x100 + byte] ?? 0);
      if (character === 0 && this.#first > 0) throw new TypeError("The data is no Korean text");
      text[length++] = character;
      this.#first = 0;
    }
    if (this.#first > 0 && !stream) throw new TypeError("The text ends within a character");
    return Buffer.from(text.buffer, 0, length * 2).toString("utf16le");
  }
}

export const decoderOf = (
  encoding: TextEncoding,
  options?: { fatal?: boolean; ignoreBOM?: boolean },
) => (encoding === "euc-kr" ? new KoreanDecoder() : new TextDecoder(encoding, options));

/** Decodes a text piece by piece, and throws for what is none in this encoding. */
export class StrictDecoder {
  readonly #encoding: TextEncoding;
  readonly #decoder: TextDecoder | KoreanDecoder;

  constructor(encoding: TextEncoding) {
    this.#encoding = encoding;
    this.#decoder = decoderOf(encoding, { fatal: true });
  }

  decode(bytes: Uint8Array): string {
    const text = this.#decoder.decode(bytes, { stream: true });
    // Any bytes are characters of an old encoding, also those of a picture.
    const isBinary =
      text.includes("\0") ||
      (!this.#encoding.startsWith("utf") && (controlCharacter.test(text) || unassigned.test(text)));
    if (isBinary) throw new TypeError("The data is no text");
    return text;
  }

  /** Throws for a text that ends within a character. */
  end(): string {
    return this.#decoder.decode();
  }
}

/** Other texts have each Vietnamese letter as one character: so a search, a formula or a model finds it. */
const inOneForm = (text: string, encoding: TextEncoding) =>
  encoding === "windows-1258" ? text.normalize() : text;

/**
 * Returns null for what is no text. What is not in UTF-8 is mostly from a program that saves in the old
 * encoding of the user's language, unless it names another one.
 */
export function decodeText(
  bytes: Uint8Array,
  ...locals: OldEncoding[]
): { text: string; encoding: TextEncoding } | null {
  for (const encoding of possibleEncodings(bytes, ...locals))
    try {
      const decoder = new StrictDecoder(encoding);
      return { text: inOneForm(decoder.decode(bytes) + decoder.end(), encoding), encoding };
    } catch {
      // The next one may fit.
    }
  return null;
}

const range = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);

/** How the encodings with longer codes store what is beyond ASCII. */
const longerCodes: Partial<Record<OldEncoding, RegExp>> = {
  shift_jis: /[\x81-\x9f\xe0-\xfc][^]|[\x80-\xff]/g,
  "euc-jp": /\x8f[^]{2}|[\x80-\xff][^]/g,
  "euc-kr": /[\x80-\xff][^]/g,
  big5: /[\x80-\xff][^]/g,
  gb18030: /\x80|[\x81-\xfe]\d[\x81-\xfe]\d|[\x81-\xfe][^]/g,
};

/** The Vietnamese encoding has one code for "ê", and one for the tone of "ễ". */
const codesOfTones = [0xcc, 0xd2, 0xde, 0xec, 0xf2];

/** The codes beyond ASCII. Of two for one character, that which programs write comes first. */
function codesOf(encoding: OldEncoding): number[][] {
  const single = range(0x80, 0xff).map((byte) => [byte]);
  if (encoding === "windows-1258") {
    const letters = [...range(0x41, 0x7a), ...range(0xc0, 0xff)];
    return [...single, ...letters.flatMap((letter) => codesOfTones.map((tone) => [letter, tone]))];
  }
  if (!longerCodes[encoding]) return single;
  const double = single.flatMap(([first = 0]) => range(0x40, 0xfe).map((next) => [first, next]));
  if (encoding === "big5") return double.toReversed();
  // Those at 0xED and 0xEE are second codes, as of 髙, which Windows only reads.
  if (encoding === "shift_jis")
    return [...single, ...double.filter(([first]) => first !== 0xed && first !== 0xee)];
  // Four bytes have what the older GBK lacks. From the place 189,000 on, that is all beyond "\uFFFF".
  const four = encoding === "gb18030" ? range(0, 39_419).map(fourBytes) : [];
  return [...single, ...double, ...four];
}

const fourBytes = (place: number) => [
  0x81 + Math.floor(place / 12_600),
  0x30 + (Math.floor(place / 1260) % 10),
  0x81 + (Math.floor(place / 10) % 126),
  0x30 + (place % 10),
];

/** A text with the signs as which its encoding will be read. */
function asRead(text: string, encoding: TextEncoding): string {
  return ["shift_jis", "euc-jp"].includes(encoding)
    ? withWindowsSigns(text)
    : inOneForm(text, encoding);
}

const tables = new Map<OldEncoding, Map<string, number[]>>();

/** The bytes of each character beyond ASCII. JavaScript only decodes such a text. */
function tableOf(encoding: OldEncoding): Map<string, number[]> {
  const table = tables.get(encoding) ?? charactersOf(codesOf(encoding), encoding);
  tables.set(encoding, table);
  return table;
}

/** Of two codes for one character, a changed line goes on with the one that it has. */
function codesIn(lines: Uint8Array, encoding: OldEncoding): Map<string, number[]> {
  const longer = longerCodes[encoding];
  const codes = longer && Buffer.from(lines).toString("latin1").match(longer);
  const found = Array.from(new Set(codes), (code) => [...Buffer.from(code, "latin1")]);
  return charactersOf(found, encoding);
}

function charactersOf(codes: number[][], encoding: OldEncoding): Map<string, number[]> {
  const lines = Buffer.from(codes.flatMap((code) => [...code, 0x0a]));
  const characters =
    encoding === "euc-kr"
      ? codes.map(([lead = 0, trail = 0]) =>
          String.fromCharCode(KoreanDecoder.characters()[lead * 0x100 + trail] ?? 0),
        )
      : inOneForm(new TextDecoder(encoding).decode(lines), encoding).split("\n");
  const table = new Map<string, number[]>();
  for (const [index, code] of codes.entries()) {
    const character = characters[index] ?? "";
    if (
      /^.$/su.test(character) &&
      character > "\x9f" &&
      character !== "\uFFFD" &&
      !table.has(character)
    )
      table.set(character, code);
  }
  return table;
}

/**
 * Chinese Windows, and so Excel, reads no codes of more than two bytes: only a file that has some of four may
 * get others.
 */
const hasFourBytes = (file: Uint8Array) =>
  /[\x81-\xfe]\d[\x81-\xfe]\d/.test(Buffer.from(file).toString("latin1"));

/** For a text that replaces these lines of a file. It returns null for one that the encoding cannot hold. */
function encoderFor(
  file: Uint8Array,
  encoding: OldEncoding,
  lines = file,
): (text: string) => Buffer | null {
  const table = tableOf(encoding);
  const ofLines = codesIn(lines, encoding);
  const longest = encoding !== "gb18030" || hasFourBytes(file) ? 4 : 2;
  return (text) => {
    const bytes = Buffer.alloc(text.length * 4);
    let length = 0;
    for (const character of text) {
      const code = character.codePointAt(0) ?? 0;
      const isFurther = encoding === "gb18030" && code > 0xff_ff;
      const own = isFurther
        ? fourBytes(code - 0x1_00_00 + 189_000)
        : (ofLines.get(character) ?? table.get(character));
      if (code >= 0x80 && (!own || own.length > longest)) return null;
      if (own) for (const byte of own) bytes[length++] = byte;
      else bytes[length++] = code;
    }
    return bytes.subarray(0, length);
  };
}

/**
 * A character may have two codes. So the lines before and after a change stay as they are, byte for byte. They
 * are those of the text: no other character in these encodings has a line feed in its code.
 */
function encodeChange(
  previous: Uint8Array,
  before: string,
  text: string,
  encoding: OldEncoding,
): Uint8Array | null {
  const old = before.split("\n");
  const lines = text.split("\n");
  const shorter = Math.min(old.length, lines.length);
  let same = 0;
  while (same < shorter && old[same] === lines[same]) same++;
  let rest = 0;
  while (rest < shorter - same && old.at(-1 - rest) === lines.at(-1 - rest)) rest++;
  const file = Buffer.concat([previous, Buffer.from("\n")]);
  const starts = [0];
  for (let end = file.indexOf("\n"); end >= 0; end = file.indexOf("\n", end + 1))
    starts.push(end + 1);
  const changed = lines.slice(same, lines.length - rest).map((line) => `${line}\n`);
  const [from, to] = [starts[same], starts[old.length - rest]];
  const bytes = encoderFor(previous, encoding, file.subarray(from, to))(changed.join(""));
  const [begin, end] = [file.subarray(0, from), file.subarray(to)];
  return bytes && Buffer.concat([begin, bytes, end]).subarray(0, -1);
}

const hasMark = (bytes: Uint8Array) => Buffer.from(byteOrderMark).equals(bytes.subarray(0, 3));

const isUtf = (encoding: TextEncoding) => encoding.startsWith("utf-");

/** Whether a file says itself in which of the old encodings it is. Else that was only guessed. */
const namesEncoding = (file: Uint8Array, encoding: TextEncoding) =>
  declaredEncoding(Buffer.from(file.subarray(0, 1024)).toString("latin1")) === encoding;

const withoutAscii = (text: string) => text.replaceAll(/\p{ASCII}/gu, "");

/**
 * Encodes a text as the file that it replaces, so that the programs that read that go on doing so. What nobody
 * has changed keeps its bytes, since the encoding may be a wrong guess. Only an edit of the name that a page
 * gives its encoding, which browsers follow, moves the page to another one.
 */
export function encodeLike(
  previous: Uint8Array,
  written: string,
  ...locals: OldEncoding[]
): Uint8Array {
  const { text: before = "", encoding: former = "utf-8" } = decodeText(previous, ...locals) ?? {};
  const marked = written.startsWith(byteOrderMark) ? written : byteOrderMark + written;
  if (former === "utf-16le" || former === "utf-16be") {
    const bytes = Buffer.from(marked, "utf16le");
    return former === "utf-16be" ? bytes.swap16() : bytes;
  }
  if (hasMark(previous)) return Buffer.from(marked);
  const declared = declaredEncoding(written);
  const isRenamed = isAscii(previous) || declared !== declaredEncoding(before);
  const encoding = (isRenamed && declared) || former;
  if (encoding === "utf-8") return Buffer.from(written);
  const text = asRead(written, encoding);
  const isSame = encoding === former || isAscii(previous);
  const change = isSame ? ([previous, before] as const) : ([new Uint8Array(), ""] as const);
  let bytes = encodeChange(...change, text, encoding);
  const isSure = former === "utf-8" || namesEncoding(previous, former);
  // Who only adds the right name to a page that was read wrongly wants its letters as they are.
  const isCorrected = isRenamed && !isSure && withoutAscii(text) === withoutAscii(before);
  if (!bytes && former !== "utf-8" && isCorrected)
    bytes = encodeChange(previous, before, text, former);
  // Without its name, or with more letters, the encoding may be told wrongly from now on. But where no letter
  // came, a wrong guess may just have become the right one.
  const mustBeRead = isSure || withoutAscii(text).length > withoutAscii(before).length;
  if (bytes && mustBeRead && decodeText(bytes, ...locals)?.text !== text) bytes = null;
  // A program that expects the old encoding sees by the mark that it is another one now.
  return bytes ?? Buffer.from(marked);
}

/** What to tell whoever has written a text that its file is no longer stored as it was until then. */
export function describeNewEncoding(
  previous: Uint8Array,
  written: Uint8Array,
  ...locals: OldEncoding[]
): string | undefined {
  if (isAscii(previous) || !isUtf8(written)) return undefined;
  const { encoding: former = "utf-8" } = decodeText(previous, ...locals) ?? {};
  if (isUtf(former)) return undefined;
  const encoder = encoderFor(previous, former as OldEncoding);
  const name = former === "gb18030" && !hasFourBytes(previous) ? "gbk" : former;
  const { text = "" } = decodeText(written) ?? {};
  const missing = [...new Set(asRead(text, former))].filter(
    (character) => encoder(character) === null,
  );
  const stored = "The file is stored in UTF-8 from now on";
  // Browsers go by the mark, and most programs that read XML by the name.
  const isMisnamed =
    text.startsWith("<?xml") && ![undefined, "utf-8"].includes(declaredEncoding(text));
  if (missing.length > 0 && hasMark(written))
    return (
      `${stored}: ${name}, in which it was, lacks ${nameSome(missing)}. ` +
      (isMisnamed
        ? "Name UTF-8 in its first line, or other programs misread all its letters. "
        : "") +
      // Scripts that build a page hold such tags, too.
      (/^\s*<(?:[^]*<)?(?:html|head|body)\b/i.test(text)
        ? `So browsers also read the page's scripts and styles as UTF-8, and misread the letters of those in ${name}. ` +
          `Put the file back, and write ${missing[0]} as &#${missing[0]?.codePointAt(0)}; in its HTML.`
        : "If a program needs the old encoding, put the file back and write it without them.")
    );
  if (isAscii(written) || (namesEncoding(previous, former) && !hasMark(written))) return undefined;
  return `${stored}. It was read as ${name}: if its letters are wrong, put the file back.`;
}
