import { getFormatFromId } from "numfmt";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { msPerDay, serialEpoch } from "#bridge/shared/office/typed-text.ts";

/** Workbooks store a date as the days since one of two epochs. */
export function epochOf(uses1904: boolean): number {
  return uses1904 ? Date.UTC(1904, 0, 1) : serialEpoch;
}

export const dateToSerial = (date: Date, epoch: number): number =>
  (date.getTime() - epoch) / msPerDay;

/** Undefined before March 1900, where the format counts a leap day that never was, and after 9999. */
export function serialToDate(serial: number, epoch: number): Date | undefined {
  if (serial < (epoch === serialEpoch ? 61 : 0) || serial > 2_957_003) return undefined;
  return new Date(epoch + Math.round(serial * msPerDay));
}

/** The library takes a higher number for one of these. */
const lastBuiltIn = 58;

/** Times of day and durations are not dates: they stay numbers. */
export const isDateFormat = (
  id: number,
  code = id <= lastBuiltIn ? getFormatFromId(id) : undefined,
): boolean => ["date", "datetime"].includes(formatKind(code));
