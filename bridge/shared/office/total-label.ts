const names = [
  // As spreadsheet programs call the last row of a pivot table.
  "total g[eé]n[eé]ral|total geral|totale complessivo|общий итог|suma końcowa|eindtotaal|genel toplam",
  "total(?:s|es?|i|t)?|totaal|sum|summ[ae]|suma|somm[ae]|soma|(?:ins)?gesamt\\p{L}*|i alt",
  "razem|ogółem|celkem|spolu|(?:mind)?összesen|végösszeg|(?:sve)?ukupno|svega|zbir|zbroj|skupaj|yhteensä|kokku|kopā|iš viso|toplam|cəmi|jami",
  "samtals|samtala|alls(?! konar)|heildar\\p{L}+|tilsamans|til saman|gjithsej|shuma|guztira|cyfanswm|iomlán|jumla|kabuuan",
  "итого|всего|разом|всього|усього|общо|(?:све)?укупно|свега|збир|вкупно|барлығы|нийт|σύνολο|ընդամենը|სულ|ჯამი",
  'סה["״]כ|(?:ال)?مجموع|الإجمالي|कुल|एकूण|जम्मा|মোট|மொத்தம்|మొత్తం|ಒಟ್ಟು|ആകെ|કુલ|ਕੁੱਲ|جمع(?: کل)?|کل رقم|tổng(?: cộng| số(?: tiền)?| tiền)?|jumlah',
  // Alone it is the sum, as in "Cộng tiền hàng"; but "Cộng tác viên" are people.
  "cộng(?: (?:tiền|số|phát sinh)[\\p{L} ]*)?(?=\\s*:?\\s*$)",
  // These languages write "total amount" as one word.
  "(?:(?:ยอด|ผล|จำนวน(?:เงิน)?)?(?:รวม|ทั้งหมด|ทั้งสิ้น)|(?:ຍອດ|ຜົນ|ຈຳນວນ(?:ເງິນ)?)?(?:ລວມ|ທັງ(?:ໝ|ຫມ)ົດ)|(?:ចំនួន(?:ទឹកប្រាក់)?)?សរុប|စုစုပေါင်း)[\\p{L}\\p{M}]*",
  "(?:[合总小]计|[合総總小]計|[합총소]계)\\p{L}*",
].join("|");
const label = `\\s*(?:grand? |sub[- ]?|sous-|zwischen|vahe|üld|među|међу)?(?:${names})`;

const wholeLabel = new RegExp(`^${label}\\s*:?\\s*$`, "iu");
const beginning = new RegExp(`^${label}(?!\\p{L})`, "iu");

/** Whether a text is what people call the row with the sums, such as "Total:". */
export const isTotalLabel = (text: string): boolean => wholeLabel.test(text.normalize());

/** Also "Total costs" and "Total for May", which may be the name of a company as well. */
export const beginsWithTotal = (text: string): boolean => beginning.test(text.normalize());
