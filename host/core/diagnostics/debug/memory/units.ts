export const toMb = (bytes: number): number => bytes / 1_048_576;
export const withTwoDecimals = (value: number): number => Math.round(value * 100) / 100;
