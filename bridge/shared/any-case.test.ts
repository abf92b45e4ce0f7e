/*
 * Holds the three ways of searching to the same answer. Each row has a text, what somebody types,
 * and the piece of the untouched text that must be found, with its own accents, joiners and wide
 * forms. Rows in NFD matter because their marks are characters of their own and shift the places.
 */
import { expect, test } from "vitest";
import { anyCase, anyCasePattern, findAnyCase } from "./any-case.ts";

test.each([
  ["Das Büro", "buro", "Büro"],
  ["Das Büro".normalize("NFD"), "büro", "Büro".normalize("NFD")],
  ["Tiệm Phở Hà".normalize("NFD"), "pho ha", "Phở Hà".normalize("NFD")],
  // On a Bengali or Hindi keyboard, the last letter is one character.
  ["এই বিষ\u09dfে", "বিষয\u09bc", "বিষ\u09df"],
  ["এই বিষয\u09bcে", "বিষ\u09df", "বিষয\u09bc"],
  ["Courrier de l’étude", "l'etude", "l’étude"],
  ["Courrier de l'étude", "l’étude", "l'étude"],
  ["Main-d’ŒUVRE : 12 h", "main-d'oeuvre", "Main-d’ŒUVRE"],
  ["Maison des oeillets", "œillet", "oeillet"],
  ["Maroua – Dougoï", "maroua - dougoi", "Maroua – Dougoï"],
  ["一 ＷｉＦｉ", "wifi", "ＷｉＦｉ"],
  ["平日 9時～18時", "9時〜18時", "9時～18時"],
  // The three ways of writing "water" in Lao look the same.
  ["ຊື້ນ\u0ecd້\u0eb2", "ນ້\u0eb3", "ນ\u0ecd້\u0eb2"],
  ["ຊື້ນ້\u0ecd\u0eb2", "ນ\u0ecd້\u0eb2", "ນ້\u0ecd\u0eb2"],
  ["ຊື້ນ້\u0eb3", "ນ້\u0ecd\u0eb2", "ນ້\u0eb3"],
  ["ศิลปะคำ", "ค\u0e4d\u0e32", "คำ"],
  ["ශ්\u200dරී ලංකා", "ශ්රී", "ශ්\u200dරී"],
  ["រៀន\u200bភាសា\u200bខ្មែរ", "ភាសាខ្មែរ", "ភាសា\u200bខ្មែរ"],
  ["رحلة الأقصر", "رحله الاقصر", "رحلة الأقصر"],
  ["رحلة الأقصر".normalize("NFD"), "الأقصر", "الأقصر".normalize("NFD")],
  ["عِش رمضــان يا علي", "عش رمضان يا على", "عِش رمضــان يا علي"],
  ["رسوم ٥ د.ب.\u200f فقط", "د.ب. فقط", "د.ب.\u200f فقط"],
  ["المكافأة ٥٬٠٠٠ ريال", "5,000", "٥٬٠٠٠"],
  ["Total 862.75", "۸۶۲٫۷۵", "862.75"],
  ["من می\u200cخواهم", "میخواهم", "می\u200cخواهم"],
  ["Die 👩🏽\u200d🎓 und ❤️\u200d🔥", "👩🏽\u200d🎓 und ❤️\u200d🔥", "👩🏽\u200d🎓 und ❤️\u200d🔥"],
  ["서울 한국".normalize("NFD"), "한국", "한국".normalize("NFD")],
])("in %j, %j finds %j", (text, wanted, match) => {
  expect(anyCase(text)).toContain(anyCase(wanted));
  // The places count in the original text. "Main-d’ŒUVRE" has 12 characters but 13 when compared,
  // since "Œ" becomes "oe", so the end 13 has to come back as 12.
  const { start, end } = findAnyCase(text, wanted)!;
  expect(text.slice(start, end)).toBe(match);
  // The pattern runs on the text as it is, so it must allow for every other form itself; the flag
  // only covers upper and lower case.
  expect(new RegExp(anyCasePattern(wanted), "i").exec(text)?.[0]).toBe(match);
});
