const units = ["仟", "佰", "拾", ""];
const groupUnits = ["亿", "万", ""];

/** 113050 becomes 壹拾壹万叁仟零伍拾. */
function writeOut(whole: string): string {
  const groups = whole.padStart(12, "0").match(/\d{4}/g) ?? [];
  const words = groups.map((group, at) => {
    const digits = group.replaceAll(/\d/g, (digit, place: number) =>
      digit === "0" ? "零" : "零壹贰叁肆伍陆柒捌玖".charAt(Number(digit)) + units[place],
    );
    const read = digits.replace(/零+$/, "");
    return read ? read + groupUnits[at] : "零";
  });
  return (
    words
      .join("")
      .replaceAll(/零+/g, "零")
      .replaceAll(/^零|零$/g, "") || "零"
  );
}

/**
 * As "[DBNum2]General" shows a number on Chinese invoices and cheques, in numerals that nobody
 * can change. Decimals and dates keep their digits: programs write them in different ways.
 */
export function inChineseNumerals(shown: string, code: string): string {
  const isPlain = !/[#0?dhmsy]/i.test(code.replaceAll(/"[^"]*"|\[[^\]]*\]/g, ""));
  const isClear = !/\d\.\d|\d{13}|\dE/.test(shown) && (isPlain || !/\d\d/.test(shown));
  return isClear ? shown.replaceAll(/\d+/g, writeOut) : shown;
}
